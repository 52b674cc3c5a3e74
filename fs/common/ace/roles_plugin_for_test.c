// A roles plug-in: user 7 is an "auditor", and there is no other role.
#include <stdbool.h>
#include <stdio.h>
#include <string.h>
#include <sys/types.h>

#define EXPORT __attribute__((visibility("default")))

static const char kRole[] = "auditor";

// The map is just the role's name, which the other functions get back as `map` and compare or
// print; the cast drops const, yet none of them writes to it.
EXPORT void* getRoleMapInstance(void) { return (void*)kRole; }

#ifndef ROLES_broken
EXPORT void getSecurityMembership(void* map, uid_t uid, const char** roles, int count,
                                  bool* isMember) {
  // The question asked at loading is about user 0 and so yields false.
  for (int i = 0; i < count; i++) isMember[i] = uid == 7 && strcmp(roles[i], map) == 0;
}
#endif

#ifdef ROLES_whole
EXPORT bool validateRolePresence(void* map, const char* role) { return strcmp(role, map) == 0; }

EXPORT void cleanup(void* map) { printf("cleaned %s\n", (const char*)map); }
#endif
