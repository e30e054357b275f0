/*
 * The beginning of an AppImage: it mounts the file system that lies behind it, and starts `AppRun` from there. Where
 * mounting is refused, it unpacks the files into the user's cache, once for each version.
 *
 * Linked statically with libfuse, whose licence lets everyone replace it: this source ships with the package.
 * gcc -Os -static appimage-runtime.c -lsquashfuse_ll -lsquashfuse -lfuse3 -lzstd -llzma -lz -lpthread
 */
#define _GNU_SOURCE
#define FUSE_USE_VERSION 30
#define _FILE_OFFSET_BITS 64
#include <dirent.h>
#include <elf.h>
#include <errno.h>
#include <fcntl.h>
#include <ftw.h>
#include <pthread.h>
#include <squashfuse/ll.h>
#include <squashfuse/squashfuse.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#define NAME "orvane-tavio"

/* No header declares them. */
extern sqfs_ll *sqfs_ll_open(const char *path, size_t offset);

static char self[PATH_MAX];
static size_t offset;
static char place[PATH_MAX];

/* The image begins where the program ends. */
static size_t image_offset(void) {
  Elf64_Ehdr head;
  int fd = open(self, O_RDONLY | O_CLOEXEC);
  if (fd < 0 || read(fd, &head, sizeof head) != sizeof head) return 0;
  close(fd);
  return head.e_shoff + (size_t)head.e_shentsize * head.e_shnum;
}

static bool run_quietly(const char *program, const char *option, const char *path) {
  pid_t child = fork();
  if (child == 0) {
    int nowhere = open("/dev/null", O_RDWR);
    dup2(nowhere, 1);
    dup2(nowhere, 2);
    execlp(program, program, option, path, NULL);
    _exit(127);
  }
  int status;
  return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

static bool unmount(bool at_once) {
  return umount2(place, at_once ? MNT_DETACH : 0) == 0 || run_quietly("fusermount3", at_once ? "-uz" : "-u", place);
}

/*
 * Waits for the application, then for what still reads its files, such as a helper that ends after it. The loop that
 * serves them ends with the mount.
 */
static void *unmount_at_end(void *application) {
  char byte;
  while (read(*(int *)application, &byte, 1) < 0 && errno == EINTR);
  for (int tries = 0; tries < 100; tries++) {
    if (unmount(false)) return NULL;
    usleep(200000);
  }
  unmount(true);
  rmdir(place);
  _exit(0);
}

static void serve(int ready, int application) {
  setsid();
  if (chdir("/") != 0) _exit(1);
  sqfs_ll *files = sqfs_ll_open(self, offset);
  if (!files) _exit(1);
  struct fuse_lowlevel_ops operations = {
      .getattr = sqfs_ll_op_getattr,
      .opendir = sqfs_ll_op_opendir,
      .releasedir = sqfs_ll_op_releasedir,
      .readdir = sqfs_ll_op_readdir,
      .lookup = sqfs_ll_op_lookup,
      .open = sqfs_ll_op_open,
      .create = sqfs_ll_op_create,
      .release = sqfs_ll_op_release,
      .read = sqfs_ll_op_read,
      .readlink = sqfs_ll_op_readlink,
      .forget = sqfs_ll_op_forget,
      .listxattr = sqfs_ll_op_listxattr,
      .getxattr = sqfs_ll_op_getxattr,
      .statfs = stfs_ll_op_statfs,
  };
  char *options[] = {NAME, "-o", "ro,nosuid,nodev,fsname=" NAME};
  struct fuse_args arguments = FUSE_ARGS_INIT(3, options);
  sqfs_ll_chan channel;
  if (sqfs_ll_mount(&channel, place, &arguments, &operations, sizeof operations, files) != SQFS_OK) _exit(1);
  pthread_t end;
  if (pthread_create(&end, NULL, unmount_at_end, &application) != 0 || write(ready, "1", 1) != 1) {
    sqfs_ll_unmount(&channel, place);
    _exit(1);
  }
  close(ready);
  fuse_session_loop(channel.session);
  rmdir(place);
  _exit(0);
}

/* The files are served by a process of its own, which ends when this one has, whatever that becomes. */
static bool mount_image(void) {
  const char *temporary = getenv("TMPDIR");
  snprintf(place, sizeof place, "%s/.mount_" NAME "-XXXXXX", temporary && *temporary ? temporary : "/tmp");
  int ready[2], application[2];
  if (!mkdtemp(place) || pipe(ready) != 0 || pipe(application) != 0) return false;
  pid_t server = fork();
  if (server == 0) {
    close(ready[0]);
    close(application[1]);
    serve(ready[1], application[0]);
  }
  close(ready[1]);
  close(application[0]);
  char byte;
  bool is_mounted = server > 0 && read(ready[0], &byte, 1) == 1;
  close(ready[0]);
  if (!is_mounted) {
    close(application[1]);
    rmdir(place);
  }
  return is_mounted;
}

static bool write_file(sqfs *files, sqfs_inode *inode, const char *path) {
  static char buffer[1 << 20];
  int fd = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, inode->base.mode & 0777);
  bool is_well = fd >= 0;
  for (sqfs_off_t at = 0; is_well && at < (sqfs_off_t)inode->xtra.reg.file_size;) {
    sqfs_off_t length = sizeof buffer;
    is_well = sqfs_read_range(files, inode, at, &length, buffer) == SQFS_OK && length > 0 &&
              write(fd, buffer, length) == length;
    at += length;
  }
  return fd >= 0 && close(fd) == 0 && is_well;
}

static bool write_link(sqfs *files, sqfs_inode *inode, const char *path) {
  char target[PATH_MAX];
  size_t size = sizeof target;
  return sqfs_readlink(files, inode, target, &size) == SQFS_OK && symlink(target, path) == 0;
}

static bool unpack_to(const char *folder) {
  sqfs files;
  sqfs_traverse walk;
  sqfs_err error = SQFS_OK;
  if (sqfs_open_image(&files, self, offset) != SQFS_OK) return false;
  if (sqfs_traverse_open(&walk, &files, sqfs_inode_root(&files)) != SQFS_OK) return false;
  while (sqfs_traverse_next(&walk, &error)) {
    if (walk.dir_end) continue;
    char path[PATH_MAX];
    sqfs_inode inode;
    snprintf(path, sizeof path, "%s/%s", folder, walk.path);
    if (sqfs_inode_get(&files, &inode, sqfs_dentry_inode(&walk.entry)) != SQFS_OK) return false;
    bool is_well = S_ISDIR(inode.base.mode)   ? mkdir(path, 0755) == 0
                   : S_ISREG(inode.base.mode) ? write_file(&files, &inode, path)
                   : S_ISLNK(inode.base.mode) ? write_link(&files, &inode, path)
                                              : true;
    if (!is_well) return false;
  }
  sqfs_traverse_close(&walk);
  return error == SQFS_OK;
}

static int remove_entry(const char *path, const struct stat *status, int kind, struct FTW *level) {
  (void)status, (void)kind, (void)level;
  return remove(path);
}

static void remove_folder(const char *path) { nftw(path, remove_entry, 32, FTW_DEPTH | FTW_PHYS); }

/* Held by the application for as long as it runs. */
static bool lock_folder(const char *path, int kind) {
  int fd = open(path, O_RDONLY | O_DIRECTORY);
  if (fd >= 0 && flock(fd, kind | LOCK_NB) == 0) return true;
  if (fd >= 0) close(fd);
  return false;
}

/* Of other versions, which nobody runs. */
static void remove_others(const char *folder, const char *own) {
  DIR *entries = opendir(folder);
  for (struct dirent *entry; entries && (entry = readdir(entries));) {
    char path[PATH_MAX];
    if (entry->d_name[0] == '.' || !strcmp(entry->d_name, own)) continue;
    snprintf(path, sizeof path, "%s/%s", folder, entry->d_name);
    if (lock_folder(path, LOCK_EX)) remove_folder(path);
  }
  if (entries) closedir(entries);
}

static bool unpack_image(void) {
  const char *cache = getenv("XDG_CACHE_HOME"), *home = getenv("HOME");
  char folder[PATH_MAX - 128], version[64], unfinished[PATH_MAX];
  struct stat status;
  if (stat(self, &status) != 0) return false;
  if (cache && *cache) snprintf(folder, sizeof folder, "%s", cache);
  else snprintf(folder, sizeof folder, "%s/.cache", home && *home ? home : "/tmp");
  mkdir(folder, 0700);
  strncat(folder, "/" NAME "-unpacked", sizeof folder - strlen(folder) - 1);
  mkdir(folder, 0700);
  snprintf(version, sizeof version, "%lx-%lx", (long)status.st_mtime, (long)status.st_size);
  snprintf(place, sizeof place, "%s/%s", folder, version);
  /* Not only now that it unpacks: an update starts while the old version still ends. */
  remove_others(folder, version);
  if (lock_folder(place, LOCK_SH)) return true;

  fprintf(stderr, NAME ": the image can't be mounted here; unpacking it once\n");
  snprintf(unfinished, sizeof unfinished, "%s-%d", place, getpid());
  if (mkdir(unfinished, 0755) != 0 || !lock_folder(unfinished, LOCK_SH)) return false;
  bool is_ready = unpack_to(unfinished) && rename(unfinished, place) == 0;
  if (is_ready) return true;
  remove_folder(unfinished);
  /* Another start may have been quicker. */
  return lock_folder(place, LOCK_SH);
}

int main(int count, char **arguments) {
  (void)count;
  ssize_t length = readlink("/proc/self/exe", self, sizeof self - 1);
  if (length < 0 || !(offset = image_offset()) || !(mount_image() || unpack_image())) {
    fprintf(stderr, NAME ": the image can neither be mounted nor unpacked\n");
    return 1;
  }
  setenv("APPIMAGE", self, 1);
  setenv("APPDIR", place, 1);
  char program[PATH_MAX + 8];
  snprintf(program, sizeof program, "%s/AppRun", place);
  arguments[0] = program;
  execv(program, arguments);
  perror(program);
  return 1;
}

/* Its compression isn't used here, and its library is under another licence. */
int lzo1x_decompress_safe(const unsigned char *from, unsigned long size, unsigned char *to, unsigned long *room,
                          void *memory) {
  (void)from, (void)size, (void)to, (void)room, (void)memory;
  return -1;
}
int LZ4_decompress_safe(const char *from, char *to, int size, int room) {
  (void)from, (void)to, (void)size, (void)room;
  return -1;
}
