import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

/** What preparing a benchmark has left would otherwise be collected in the middle of what is measured. */
export function tidyMemory(): void {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
}
