import { setFlagsFromString } from "node:v8";

/**
 * For the whole process, before anything else of it is loaded: what the engine has compiled and kept for the next time is
 * of no use to a process with other flags.
 */
export function setEngineFlags(): void {
  // Threads share compiled WebAssembly, and letting go of parts of it can end the whole process.
  setFlagsFromString("--no-wasm-code-gc");
  // A while after much was loaded or done, memory is given back. Moving all that is left together, as the engine
  // otherwise does then, would stop the window for over 100 ms, and saves little.
  setFlagsFromString("--no-memory-reducer-favors-memory");
  // Threads that have done large work give their memory back themselves.
  setFlagsFromString("--expose-gc");
}
