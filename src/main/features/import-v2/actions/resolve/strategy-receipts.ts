import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { withinTime } from "../../../../core/workers/within-time.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { SystemLocation } from "./located-target.ts";
import type { ResolveRefusalReason, ResolveRequest } from "./resolve-result.ts";

/** What a strategy has decided about a file on the disk. */
export interface ResolveReceipt {
  readonly grantingDatastoreId: string;
  readonly threadId?: string;
  readonly agentId?: string;
  readonly actor: ResolveRequest["actor"];
  readonly targetPath: string;
  readonly ts: number;
  readonly refusalReason: ResolveRefusalReason | null;
  readonly byteCount: number;
  readonly contentHashPrefix: string;
  readonly staleContent?: boolean;
}

export interface ResolveAuditReceiptStore {
  persist(receipt: ResolveReceipt): Promise<void>;
}

/** For callers that keep a record of the whole invocation. */
export const DISCARDED_RECEIPTS: ResolveAuditReceiptStore = { persist: async () => {} };

type Decision = Pick<ResolveReceipt, "targetPath" | "ts"> & Partial<ResolveReceipt>;

export function buildResolveReceipt(
  { datastoreId }: Pick<SystemLocation, "datastoreId">,
  { threadId, agentId, actor }: ResolveRequest,
  decision: Decision,
): ResolveReceipt {
  return {
    grantingDatastoreId: datastoreId,
    threadId,
    agentId,
    actor,
    refusalReason: null,
    byteCount: 0,
    contentHashPrefix: "",
    ...decision,
  };
}

export class ReceiptPersistTimeoutError extends Error {
  override readonly name = "ReceiptPersistTimeoutError";

  constructor(limitMs: number) {
    super(`A receipt was not stored within ${limitMs}ms`);
  }
}

interface Persisting {
  readonly store: ResolveAuditReceiptStore;
  /** Without a positive limit it waits as long as it takes. */
  readonly timeoutMs: number;
  readonly logger: NamedLogger;
  /** Logged when a user gets the file although no receipt could be stored. */
  readonly failure: string;
  readonly details: Readonly<Record<string, unknown>>;
}

/** An agent gets nothing without a receipt. */
export async function persistResolveReceipt(
  receipt: ResolveReceipt,
  { store, timeoutMs, logger, failure, details }: Persisting,
): Promise<void> {
  try {
    const stored = store.persist(receipt);
    await (timeoutMs > 0 ? withinTime(timeoutMs, new ReceiptPersistTimeoutError(timeoutMs), stored) : stored);
  } catch (error) {
    if (receipt.actor === "agent") throw error;
    logger.warn(failure, { ...details, error: messageOf(error) });
  }
}
