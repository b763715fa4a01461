import { runInNewContext } from "node:vm";
import { setEngineFlags } from "../../src/main/startup/set-engine-flags.ts";

/** What preparing a benchmark has left would otherwise be collected in the middle of what is measured. */
export function tidyMemory(): void {
  // The engine gives memory back some seconds later: as it does in the application.
  setEngineFlags();
  runInNewContext("gc")();
}
