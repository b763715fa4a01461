import { expect, it, vi } from "vitest";
import { agentContext, userContext } from "../../../../database/testing/test-contexts.ts";
import { testInvocation } from "../../../../services/action-registry/testing/test-invocation.ts";
import { startImportActions, VAULT } from "../testing/start-import-actions.ts";
import { readPromotableReference } from "./file-reference.ts";
import { handlePromoteReference } from "./handle-promote-reference.ts";

const PROPERTIES = {
  location: { uri: "system:///home/ann/team.ics" },
  filename: "team.ics",
  size_bytes: 12,
  extension: "ics",
  mime_type: null,
};
const ACCEPTED = { accepted: true, importId: "import-1", message: "Import started" } as const;

async function startWithReference(properties: object = {}, promoteTarget?: object) {
  const handleStartImport = vi.fn();
  const started = await startImportActions({}, { handleStartImport });
  const entity = { type: "File", subtype: "filesystem", properties: { ...PROPERTIES, ...properties } };
  const metadata = { entity, processed_data: { fileKind: "calendar", promoteTarget } };
  const blockId = started
    .addFileBlock(
      {},
      { metadata: JSON.stringify(metadata), source_uid: "filesystem:/home/ann/team.ics", mtime: 1 },
    )
    .toString();
  const promote = async (input: object = {}, ctx = userContext(VAULT)) => {
    const request = { blockId, ...input };
    const result = await started.registry.invoke("filesystem.promoteReference", request, ctx, {
      surface: "in-app",
    });
    return result.success ? result.data : result.error.message;
  };
  return { ...started, blockId, handleStartImport, metadata, promote };
}

it("makes a datastore of its own from a file, and links the file's block to it", async () => {
  const { blockId, handleStartImport, metadata, promote, vault } = await startWithReference(
    {},
    { datasource: "calendar" },
  );
  handleStartImport.mockResolvedValue(ACCEPTED);
  const relatedDatastore = {
    datastoreGuid: "import-1",
    datasource: "calendar",
    uri: `kestrune://vault/${VAULT}/datastore/guid/import-1`,
    importId: "import-1",
  };
  const result = { ...ACCEPTED, ...relatedDatastore };
  expect(await promote({ blockId: "filesystem:/home/ann/team.ics" })).toEqual(result);
  expect(handleStartImport).toHaveBeenCalledExactlyOnceWith({
    vaultId: VAULT,
    datastoreName: "team.ics",
    datastoreDescription: "Imported from team.ics",
    datasourceName: "calendar",
    importType: "manual",
    source: { type: "file", path: "/home/ann/team.ics", name: "team.ics", size: 12, mimeType: "ics" },
  });
  const block = vault.get<{ metadata: string; mtime: number }>(
    "SELECT metadata, mtime FROM block WHERE _id = ?",
    Number(blockId),
  )!;
  expect(JSON.parse(block.metadata)).toEqual({ ...metadata, relatedDatastore });
  expect(block.mtime).toBeGreaterThan(1);
});

it.each([
  [{}, undefined, {}, "NO_PROMOTE_TARGET"],
  [{}, { datasource: "x", sourceType: "directory" }, {}, "UNSUPPORTED_SOURCE_TYPE"],
  [{ size_bytes: null }, undefined, { datasource: "calendar" }, "UNREADABLE"],
  [{}, undefined, { blockId: "999" }, "BLOCK_NOT_FOUND"],
  [{ location: { uri: `res://${"a".repeat(64)}.ics` } }, undefined, {}, "NOT_PROMOTABLE"],
  [{}, { datasource: "calendar" }, {}, "IMPORT_REJECTED"],
])(
  "refuses a file with %j, the target %j and the request %j",
  async (properties, target, input, errorCode) => {
    const { handleStartImport, promote } = await startWithReference(properties, target);
    handleStartImport.mockResolvedValue({ accepted: false, importId: "", message: "Too many imports" });
    expect(await promote(input)).toMatchObject({ accepted: false, errorCode });
  },
);

it("knows no file in a datastore that is closed to the AI, and none without a vault", async () => {
  const { blockId, handleStartImport, vault } = await startWithReference({}, { datasource: "calendar" });
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  const ask = (ctx: ReturnType<typeof userContext>) =>
    handlePromoteReference({ blockId }, testInvocation(ctx), { handleStartImport });
  expect(await ask(agentContext("trusted", VAULT))).toMatchObject({ errorCode: "BLOCK_NOT_FOUND" });
  expect(await ask(userContext())).toMatchObject({ errorCode: "NO_VAULT" });
});

it.each(["{", "7", "{}", null])("takes a block with the metadata %s for no file", (metadata) => {
  expect(readPromotableReference("7", metadata)).toBeUndefined();
});
