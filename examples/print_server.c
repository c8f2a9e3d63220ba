/*
 * Forks a child that becomes zorp10-printserver, taken from this program's own directory, and
 * reads its port through a pipe.
 */
#define _GNU_SOURCE
#include "print_server.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static void die(const char *what)
{
    perror(what);
    exit(1);
}

static void become_print_server(void)
{
    char path[4096] = "";
    /* The reduced size leaves room for the server's name, and the zeroed buffer ends the text,
       which readlink doesn't. */
    if (readlink("/proc/self/exe", path, sizeof path - sizeof "zorp10-printserver") < 0) die("/proc/self/exe");
    strcpy(strrchr(path, '/') + 1, "zorp10-printserver");
    execl(path, path, "--until-input-ends", (char *)NULL);
    die(path);
}

int32 start_print_server(void)
{
    int to_server[2]; /* stays open as long as this program runs, which tells the server when to end */
    int from_server[2];
    if (pipe(to_server) != 0 || pipe(from_server) != 0) die("pipe");
    const pid_t server = fork();
    if (server < 0) die("fork");
    if (server == 0) {
        dup2(to_server[0], STDIN_FILENO);
        dup2(from_server[1], STDOUT_FILENO);
        /* Without this the child would hold its own input open and never see it end. */
        close(to_server[1]);
        become_print_server();
    }
    close(to_server[0]);
    close(from_server[1]);

    int port = 0;
    FILE *const said = fdopen(from_server[0], "r");
    /* Blocks until the server reports its port. */
    if (!said || fscanf(said, "listening on %d", &port) != 1) die("zorp10-printserver");
    return port;
}
