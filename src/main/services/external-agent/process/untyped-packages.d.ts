declare module "cross-spawn" {
  /** Starts scripts on Windows too, with their arguments quoted as its command shell wants them. */
  const spawn: typeof import("node:child_process").spawn;
  export default spawn;
}
