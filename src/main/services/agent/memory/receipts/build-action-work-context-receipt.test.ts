import { expect, it } from "vitest";
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { canonicalJson } from "../canonical-json.ts";
import { buildActionWorkContextReceipt } from "./build-action-work-context-receipt.ts";
import { buildPrivateRuntimeScopeSnapshot } from "./build-private-runtime-scope-snapshot.ts";

const datastoreScope: DatastoreScope = {
  source: "project",
  vaultId: "vault-1",
  projectId: "77",
  lockSource: "project-live",
  datastoreIds: ["4711", "4712"],
};

const receiptOf = (input: unknown, scope?: DatastoreScope) =>
  buildActionWorkContextReceipt({
    snapshotId: "workflow-snapshot:job-1",
    actionId: "text.translate",
    invocationId: "invocation-1",
    actorId: "user-1",
    actorType: "user",
    vaultId: "vault-1",
    createdAt: 1,
    executionMode: "durable",
    persistenceMode: "durable-job",
    requiresInvocationCorrelation: true,
    idempotencyKey: "secret-key",
    resultSinkTypes: ["return"],
    datastoreScope: scope,
    input,
  });

it("tells the form of what was asked, and neither its words nor the ids of its scope", () => {
  const input = { text: "My diary", blockIds: ["block-9", "block-8"], options: { tone: "warm", to: "de" } };
  const receipt = receiptOf(input, datastoreScope);
  expect(receipt).toMatchObject({
    assemblyId: "workflow:workflow-snapshot:job-1",
    workflow: { kind: "action-work", surface: null, resultSinkCount: 1 },
    selectedInputs: {
      inputKind: "object",
      inputKeys: ["blockIds", "options", "text"],
      selectedBlockCount: 2,
      optionKeys: ["to", "tone"],
    },
    scopeAuthority: {
      authoritySource: "project",
      boundaryDimensions: ["vault", "thread", "project", "datastore"],
      locked: null,
    },
  });
  expect(JSON.stringify(receipt)).not.toMatch(/diary|block-9|warm|secret-key|4711/);
  const reordered = {
    options: { to: "de", tone: "warm" },
    blockIds: ["block-9", "block-8"],
    text: "My diary",
  };
  expect(receiptOf(reordered, datastoreScope)).toEqual(receipt);
  expect(receiptOf(null).selectedInputs).toMatchObject({
    inputKind: "null",
    inputKeys: [],
    optionsHash: null,
  });
});

it("keeps the ids of a scope apart, where there is one", () => {
  const place = { snapshotId: "workflow-snapshot:job-1", vaultId: "vault-1" };
  expect(buildPrivateRuntimeScopeSnapshot(place)).toBeUndefined();
  expect(buildPrivateRuntimeScopeSnapshot({ ...place, datastoreScope })).toMatchObject({
    effectiveScopeParams: { projectId: "77", datastoreIds: ["4711", "4712"] },
    visibility: "private-runtime",
  });
});

it("writes any value as one text", () => {
  const shared = { id: 5n };
  const value: Record<string, unknown> = { b: [true, null], a: shared, c: shared, d: () => {} };
  value.self = value;
  expect(canonicalJson(value)).toBe(
    '{"a":{"id":"5"},"b":[true,null],"c":{"id":"5"},"d":"[function]","self":"[Circular]"}',
  );
});
