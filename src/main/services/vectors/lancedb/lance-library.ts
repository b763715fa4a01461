import { createRequire } from "node:module";

type Lance = typeof import("@lancedb/lancedb");
type Arrow = typeof import("apache-arrow");

/** Large native code, loaded with the first use of a vector store. */
export async function loadLance(): Promise<Lance> {
  return import("@lancedb/lancedb");
}

/** The same copy of the library that the database has loaded, which an import would load once more. */
export function loadArrow(): Arrow {
  return createRequire(import.meta.url)("apache-arrow");
}
