import { inspect } from "node:util";

/** Renders any value as readable text of bounded size, the way a debugger prints it. */
export function inspectValue(value: unknown, maxStringLength = 2000): string {
  return inspect(value, { depth: 2, breakLength: 120, maxArrayLength: 25, maxStringLength });
}
