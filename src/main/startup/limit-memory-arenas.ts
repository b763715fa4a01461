const MOST_ARENAS = "4";

/**
 * On Linux, threads take their memory from up to eight arenas for each processor, and what they leave free there when they
 * end never comes back. The C library keeps to fewer only in a process that begins so: this one begins anew, in its place.
 */
export function limitMemoryArenas(): void {
  const { platform, env, execPath, argv0, execArgv, argv } = process;
  if (platform === "linux" && env.MALLOC_ARENA_MAX === undefined) {
    const command = [argv0, ...execArgv, ...argv.slice(1)];
    process.execve?.(execPath, command, { ...env, MALLOC_ARENA_MAX: MOST_ARENAS });
  }
  // Programs that this one starts have their own way with memory.
  delete env.MALLOC_ARENA_MAX;
}
