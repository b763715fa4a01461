/*
 * Tests how the system strategy refuses paths and what a failed receipt means for agents and
 * users. The gate, the file reader and the platform are replaced, so no file content is read from
 * the disk and the path rules of other systems can be checked anywhere. The blacklist and link
 * checks are the real ones.
 */
import { expect, it } from "vitest";
import { agentContext, userContext } from "../../../../database/testing/test-contexts.ts";
import type { SystemLocation } from "./located-target.ts";
import type { ResolveReceipt } from "./strategy-receipts.ts";
import { type SystemSchemeAdapters, SystemSchemeStrategy } from "./system-scheme-strategy.ts";

const LOCATION: SystemLocation = {
  scheme: "system",
  uri: "system:///data/a.txt",
  absolutePath: "/data/a.txt",
  vaultId: "vault-1",
  datastoreId: "notes",
  datastoreKey: "1",
  datastoreRoot: "/data",
  deletionInProgress: false,
  isDirectory: false,
};

/**
 * The adapters of a test are spread last and so replace the defaults given here.
 */
function openStrategy(adapters: Partial<SystemSchemeAdapters>) {
  const scopeGate = { check: async () => ({ allowed: true }) };
  const readFile = async () => Buffer.from("hello");
  const strategy = new SystemSchemeStrategy({ scopeGate, readFile, platform: "linux", ...adapters });
  return {
    resolveForAgent: (location: Partial<SystemLocation> = {}) =>
      strategy.resolve({ ...LOCATION, ...location }, agentContext("trusted"), { actor: "agent" }),
    resolveForUser: () => strategy.resolve(LOCATION, userContext(), { actor: "user" }),
  };
}

// The message shows which check spoke first: C:/a below /data on Linux fails for its differing
// shape before the question whether Linux can read it.
it.each([
  ["/data/a", "/data", "win32", "POSIX path /data/a is not readable on Windows."],
  ["//nas/all/a", "//nas/all", "darwin", "Windows path //nas/all/a is not readable on darwin."],
  ["C:/a", "C:/", "linux", "Windows path C:/a is not readable on linux."],
  ["C:/a", "/data", "linux", "Path C:/a does not use the same path shape as datastore root /data."],
  ["a", "/data", "linux", "Path a and datastore root /data must both be absolute."],
] as const)("refuses %s below %s on %s", async (absolutePath, datastoreRoot, platform, message) => {
  const receipts: ResolveReceipt[] = [];
  const store = { persist: async (receipt: ResolveReceipt) => void receipts.push(receipt) };
  const { resolveForAgent } = openStrategy({ platform, receipts: store });
  const refusal = { kind: "refused", reason: "OUT_OF_SCOPE", message };
  expect(await resolveForAgent({ absolutePath, datastoreRoot })).toEqual(refusal);
  // A refusal leaves exactly one receipt, with no bytes counted.
  expect(receipts).toMatchObject([{ refusalReason: "OUT_OF_SCOPE", targetPath: absolutePath, byteCount: 0 }]);
});

it("gives an agent nothing while its own receipts can't be stored", async () => {
  const full = openStrategy({ receipts: { persist: () => Promise.reject(new Error("Disk full")) } });
  await expect(full.resolveForAgent()).rejects.toThrow("Disk full");
  // For a user the same failure is only logged, and the file is still handed out.
  expect(await full.resolveForUser()).toMatchObject({ kind: "ok" });
  // This store never answers, so only the limit of 1 ms can end the agent's call.
  const stuck = openStrategy({ receipts: { persist: () => new Promise(() => {}) }, receiptTimeoutMs: 1 });
  await expect(stuck.resolveForAgent()).rejects.toMatchObject({ name: "ReceiptPersistTimeoutError" });
});
