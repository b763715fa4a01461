import type { VerificationTask } from "./verify-datastore-chain.ts";

export const VERIFICATION_TASKS = {
  // What it needs is loaded only when somebody verifies.
  verifyDatastoreChain: async (task: VerificationTask) =>
    (await import("./verify-datastore-chain.ts")).verifyDatastoreChain(task),
};
