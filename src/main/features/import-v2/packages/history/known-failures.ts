import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { parseRecord } from "../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";
import { VERIFIER_VERSION } from "./verification-marker.ts";

const KEY = "history.verification.failures";

const StoredFailuresSchema = z.object({
  tip: z.int(),
  verifierVersion: z.literal(VERIFIER_VERSION),
  /** Why, by the event's number. */
  failures: z.record(z.string(), z.string()),
});

interface Chain {
  readonly vaultDb: QueryConnection;
  readonly datastoreId: number;
}

/**
 * Remembers which events of a datastore can't be verified, until its history goes on. Otherwise every idle hour would be
 * spent on finding that out again.
 */
export class KnownFailures {
  readonly #chain: Chain;
  readonly #tip: number;
  readonly #stored: Readonly<Record<string, string>>;
  readonly #failures: Record<string, string> = {};

  constructor(chain: Chain, tip: number) {
    this.#chain = chain;
    this.#tip = tip;
    const text = createQueryBuilderDatastoreMetadataKv(chain.vaultDb).read(chain.datastoreId, KEY);
    const stored = StoredFailuresSchema.safeParse(parseRecord(text)).data;
    this.#stored = stored?.tip === tip ? stored.failures : {};
  }

  get(sequence: number): string | undefined {
    const reason = this.#stored[sequence];
    if (reason !== undefined) this.#failures[sequence] = reason;
    return reason;
  }

  /** A full disk or a busy file says nothing about the event. */
  add(sequence: number, reason: string, cause?: unknown): void {
    for (let error = cause; error instanceof Error; error = error.cause) if ("code" in error) return;
    this.#failures[sequence] = reason;
  }

  save(): void {
    if (isDeepStrictEqual(this.#failures, this.#stored)) return;
    const { datastoreId, vaultDb } = this.#chain;
    const stored = { tip: this.#tip, verifierVersion: VERIFIER_VERSION, failures: this.#failures };
    const metadata = createQueryBuilderDatastoreMetadataKv(vaultDb);
    metadata.write(datastoreId, KEY, JSON.stringify(stored));
  }
}
