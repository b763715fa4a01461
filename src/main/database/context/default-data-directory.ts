import { join } from "node:path";

/** Where actors without a data folder of their own keep their files. */
export function getDefaultDataDirectory(): string {
  return join(process.cwd(), ".kestrune-data");
}
