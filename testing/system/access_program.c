/* A C program guards a file, and another process reads how. The cluster has the policies "hr" and
 * "legal". */
#include <hdfs.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "testing/system/check.h"

static const char kPolicies[] = "security.kivo.policy";

static int SetPolicies(hdfsFS fs, char* names) {
  return hdfsSetXattr(fs, "/file", kPolicies, strlen(kPolicies), names, strlen(names));
}

/* Returns 1 if the user can open the file and 0 if not. EACCES is the one error that counts as an
   answer; others fail the check. */
static int MayRead(const char* user) {
  hdfsFS fs = hdfsConnectAsUser("default", 0, user);
  CHECK(fs);
  hdfsFile file = hdfsOpenFile(fs, "/file", O_RDONLY, 0, 0, 0);
  CHECK(file ? hdfsCloseFile(fs, file) == 0 : errno == EACCES);
  CHECK(hdfsDisconnect(fs) == 0);
  return file != NULL;
}

/* Only root can give a process leave to act for other users. */
static void AllowImpersonation(void) {
  enum { kSkipped = 77 };
  if (getuid() != 0) exit(kSkipped);
  char path[4096];
  snprintf(path, sizeof path, "%s/conf/proxy", getenv("KIVO_HOME"));
  /* The umask can take bits from the mode given to mkdir, so chmod sets it in full. */
  CHECK(mkdir(path, 0755) == 0 && chmod(path, 0755) == 0);
  CHECK(mkdir(strcat(path, "/root"), 0755) == 0);
  CHECK(setenv("KIVO_IMPERSONATION_ENABLED", "1", 1) == 0);
}

/* Without arguments this is the guarding program. With one, it is the reader, whose exit status is
   0 if the file's policies equal that argument. */
int main(int argc, char** argv) {
  char names[100] = {0};
  if (argc == 1) AllowImpersonation();
  hdfsFS fs = hdfsConnect("default", 0);
  CHECK(fs);
  if (argc > 1) {
    CHECK(hdfsGetXattr(fs, "/file", kPolicies, names, sizeof names) > 0);
    return hdfsDisconnect(fs) != 0 || strcmp(names, argv[1]) != 0;
  }

  hdfsFile file = hdfsOpenFile(fs, "/file", O_WRONLY, 0, 0, 0);
  CHECK(file && hdfsCloseFile(fs, file) == 0);
  CHECK(MayRead("nobody") && MayRead("daemon"));
  /* Both users match the left side, but daemon is shut out again by its group. */
  hdfsFileAces aces = {.readAce = "(u:nobody | u:daemon) & !g:daemon"};
  CHECK(hdfsSetAces(fs, "/file", &aces, 1, 0) == 0);
  CHECK(MayRead("nobody") && !MayRead("daemon"));

  REFUSED(hdfsGetXattr(fs, "/file", kPolicies, names, sizeof names), ENODATA);
  CHECK(SetPolicies(fs, "legal,hr") == 0);
  /* One unknown name refuses the whole list, and the reader below still finds "legal,hr". */
  REFUSED(SetPolicies(fs, "hr,misspelt"), ENOENT);
  const pid_t reader = fork();
  /* The child starts the program afresh instead of using the parent's connection. execl returns
     only on failure, and the status is then not 0. */
  if (reader == 0) _exit(execl(argv[0], argv[0], "legal,hr", (char*)NULL));
  int status;
  CHECK(waitpid(reader, &status, 0) == reader && status == 0);
  return hdfsDisconnect(fs);
}
