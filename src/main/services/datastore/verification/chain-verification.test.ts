import { expect, it, vi } from "vitest";
import { ChainVerification, type ChainVerificationDeps } from "./chain-verification.ts";

const MAIL = { guid: "mail", id: 1 };
const CHATS = { guid: "chats", id: 2 };

function runPass(deps: Partial<ChainVerificationDeps>) {
  const verifyChain = vi.fn(async () => ({ linksVerified: 2, linksFailed: 1 }));
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const listDatastores = async () => [MAIL, CHATS];
  const conditions = { isBusy: () => false, isStopped: () => false };
  return new ChainVerification({ verifyChain, logger, listDatastores, ...conditions, ...deps }).run();
}

const NOTHING = { ran: false, datastoresScanned: 0, linksVerified: 0, linksFailed: 0 };

it("goes on with the other datastores when one fails", async () => {
  const verifyChain = vi.fn(async ({ guid }: typeof MAIL) => {
    if (guid === "mail") throw new Error("The drive is gone");
    return { linksVerified: 2, linksFailed: 0 };
  });
  const counts = { datastoresScanned: 2, linksVerified: 2, linksFailed: 1 };
  expect(await runPass({ verifyChain })).toMatchObject({ ran: true, ...counts });
});

it.each([
  ["is stopped before", { isStopped: () => true }, { skippedStopped: true }],
  ["finds others at work", { isBusy: () => true }, { skippedBusy: true }],
  [
    "finds others at work once it knows the datastores",
    { isBusy: vi.fn().mockReturnValueOnce(false).mockReturnValue(true) },
    { skippedBusy: true },
  ],
  ["can't tell the datastores", { listDatastores: () => Promise.reject(new Error("busy")) }, {}],
  ["has no datastores", { listDatastores: async () => [] }, {}],
])("does nothing when it %s", async (_, deps, outcome) => {
  const skipped = { skippedBusy: false, skippedStopped: false };
  expect(await runPass(deps)).toEqual({ ...NOTHING, ...skipped, ...outcome });
});

it("ends when the application does, which is no failure", async () => {
  let isStopped = false;
  const verifyChain = vi.fn(async () => {
    isStopped = true;
    throw new Error("The verification was stopped");
  });
  const outcome = await runPass({ verifyChain, isStopped: () => isStopped });
  expect(outcome).toMatchObject({ skippedStopped: true, datastoresScanned: 1, linksFailed: 0 });
});
