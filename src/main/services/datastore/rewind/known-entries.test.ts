import { it } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { expectKnownEntries } from "../../../database/vault/testing/expect-known-entries.ts";
import { createRandomHistory } from "../../../features/import-v2/packages/history/testing/block-history.ts";

OTelLoggerFactory.setLogLevel("error");

it.each([1, 2, 3])("knows the entry of each block after imports, updates and rewinds (%i)", async (seed) => {
  const { vault } = await createRandomHistory(seed, 8);
  expectKnownEntries(vault.client.db);
});
