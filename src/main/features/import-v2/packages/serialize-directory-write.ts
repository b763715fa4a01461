import { resolve } from "node:path";

const lastWrites = new Map<string, Promise<void>>();

/** Runs the writes to a folder one after the other, in the order in which this thread asked for them. */
export function serializeDirectoryWrite<Result>(
  directory: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const key = resolve(directory);
  const result = (lastWrites.get(key) ?? Promise.resolve()).then(operation);
  const settle = () => {
    if (lastWrites.get(key) === settled) lastWrites.delete(key);
  };
  const settled = result.then(settle, settle);
  lastWrites.set(key, settled);
  return result;
}
