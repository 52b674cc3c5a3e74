// Doubly linked lists whose links lie in the elements: joining and leaving one allocates nothing,
// and an element leaves without knowing which list it is on.
//
//   struct Call : ListNode<struct ByAge>, ListNode<struct ByTime> {...};
//   List<Call, ByAge> waiting;
#pragma once

namespace kivo::fs {

template <class Tag>
class ListNode {
 public:
  ListNode() = default;
  ~ListNode() { Unlink(); }
  ListNode(const ListNode&) = delete;
  ListNode& operator=(const ListNode&) = delete;

  bool linked() const { return next_; }

  void Unlink() {
    if (!next_) return;
    prev_->next_ = next_;
    next_->prev_ = prev_;
    next_ = prev_ = nullptr;
  }

 private:
  template <class, class>
  friend class List;

  ListNode* prev_ = nullptr;
  ListNode* next_ = nullptr;
};

template <class T, class Tag>
class List {
 public:
  List() { end_.prev_ = end_.next_ = &end_; }

  bool empty() const { return end_.next_ == &end_; }
  T* front() const { return Element(end_.next_); }
  T* back() const { return Element(end_.prev_); }
  T* next(T* element) const { return Element(Node(element)->next_); }

  void push_back(T* element) { Link(Node(element), &end_); }
  void push_front(T* element) { Link(Node(element), end_.next_); }

  T* pop_front() {
    T* first = front();
    if (first) Node(first)->Unlink();
    return first;
  }

  // Moves all elements of the other list in front of, or behind, those here.
  void prepend(List& other) { Splice(other, end_.next_); }
  void append(List& other) { Splice(other, &end_); }

 private:
  static ListNode<Tag>* Node(T* element) { return element; }
  T* Element(ListNode<Tag>* node) const { return node == &end_ ? nullptr : static_cast<T*>(node); }

  static void Link(ListNode<Tag>* node, ListNode<Tag>* before) {
    node->prev_ = before->prev_;
    node->next_ = before;
    node->prev_->next_ = before->prev_ = node;
  }

  void Splice(List& other, ListNode<Tag>* before) {
    if (other.empty()) return;
    ListNode<Tag>*first = other.end_.next_, *last = other.end_.prev_, *previous = before->prev_;
    previous->next_ = first;
    first->prev_ = previous;
    last->next_ = before;
    before->prev_ = last;
    other.end_.prev_ = other.end_.next_ = &other.end_;
  }

  ListNode<Tag> end_;  // closes the ring
};

}  // namespace kivo::fs
