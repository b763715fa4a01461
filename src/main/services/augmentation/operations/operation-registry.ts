/*
 * Keeps the process-wide list of operations in a module-level array. Registration refuses a blank
 * version and any second use of a name or consumer name, so a consumer name leads to one operation
 * at most.
 */
import type { AugmentationOperation } from "./augmentation-operation.ts";

const operations: AugmentationOperation[] = [];

/** There is one list in the process. Operations run in the order in which they were registered. */
export function registerOperation(operation: AugmentationOperation): void {
  const { name, consumerName, version } = operation;
  const refuse = (reason: string) => new Error(`[operation-registry] ${reason}`);
  if (!version?.trim()) throw refuse(`operation '${name}' must declare a non-empty version`);
  for (const other of operations) {
    if (other.name === name) throw refuse(`operation '${name}' is already registered`);
    if (other.consumerName === consumerName) {
      throw refuse(`consumerName '${consumerName}' is already registered (by operation '${other.name}')`);
    }
  }
  operations.push(operation);
}

export function listRegisteredOperations(): readonly AugmentationOperation[] {
  // A copy, so a loop that awaits between operations isn't disturbed by later registrations or a
  // clearing.
  return [...operations];
}

export function clearOperationRegistry(): void {
  operations.length = 0;
}
