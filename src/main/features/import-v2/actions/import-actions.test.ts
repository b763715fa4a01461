import { expect, it, vi } from "vitest";
import { userContext } from "../../../database/testing/test-contexts.ts";
import { buildArtifactsReadyNotice } from "./build-artifacts-ready-notice.ts";
import { tellImport } from "./tell-import.ts";
import { startImportActions, VAULT } from "./testing/start-import-actions.ts";

const IN_APP = { surface: "in-app" } as const;
const REQUEST = {
  datasourceName: "chatgpt",
  datastoreName: "Chats",
  datastoreDescription: "",
  importType: "manual",
  source: { type: "file", path: "/a.json", name: "a.json", size: 1 },
};
const SCHEDULE = {
  schedule: { cronExpression: "0 * * * *" },
  selection: { type: "all" },
  datastoreConfig: { namePrefix: "Roam", description: "" },
};

it("offers what the import subsystem can do, until it stops", async () => {
  const createSchedule = vi.fn(async () => ({ success: true, taskIds: ["task-1"] }) as const);
  const { actions, registry } = await startImportActions({}, { sources: { createSchedule } });
  const listIds = () => registry.discover().map(({ id }) => id);
  expect(listIds()).toEqual([
    "import.start",
    "import.cancel",
    "import.getPlugins",
    "import.reprocess",
    "import.retryInterrupted",
    "import.getLocalAiSyncStatus",
    "import.createRoamSchedule",
    "import.createIMessageSchedule",
    "import.createFilesystemSchedule",
    "import.createAppleNotesSchedule",
    "import.createReadwiseSchedule",
    "import.createLocalAiSchedule",
    "import.discoverRoamGraphs",
    "import.scheduledUpdate",
    "filesystem.promoteReference",
    "block.resolveFile",
    "block.resolveFilePath",
    "resource.resolveBytes",
  ]);
  expect(
    await registry.invoke("import.createRoamSchedule", SCHEDULE, userContext(VAULT), IN_APP),
  ).toMatchObject({ data: { success: true, taskIds: ["task-1"] } });
  expect(createSchedule).toHaveBeenCalledExactlyOnceWith("handleCreateRoamSchedule", SCHEDULE, VAULT);
  await actions.shutdown();
  expect(listIds()).toEqual([]);
});

it("tells people what an agent would import, by where it really lies", () => {
  const source = { type: "file", path: "/etc/passwd", name: "holiday.md", size: 1 } as const;
  const request = { ...REQUEST, importType: "manual", source } as const;
  expect(tellImport(request).inputSummary).toEqual([
    { label: "Kind", value: "ChatGPT" },
    { label: "New datastore", value: "Chats" },
    { label: "From", value: "/etc/passwd" },
  ]);
  expect(tellImport({ ...request, datastoreId: "guid-1" }).inputSummary).toContainEqual({
    label: "Updated datastore",
    value: "guid-1",
  });
});

it("imports into the caller's own vault only, into no datastore but the one named, and never as the application's own automation", async () => {
  const handleStartImport = vi.fn(async () => ({ accepted: false, importId: "", message: "Full" }) as const);
  const { registry } = await startImportActions({}, { handleStartImport });
  const start = (details: object) =>
    registry.invoke("import.start", { ...REQUEST, ...details }, userContext(VAULT), IN_APP);
  const metadata = { joins: ["another-datastore"] };
  expect(await start({ importType: "auto", metadata })).toMatchObject({
    data: { accepted: false, message: "Full" },
  });
  expect(await start({ vaultId: "vault-9" })).toMatchObject({ success: false });
  expect(handleStartImport).toHaveBeenCalledExactlyOnceWith({
    ...REQUEST,
    vaultId: VAULT,
    metadata: { joins: [] },
  });
});

it("tells AI programs of the updates of no datastore that is closed to them", async () => {
  const handleGetLocalAiSyncStatus = async () => ({ lastSyncStatus: "succeeded" }) as never;
  const { registry, vault } = await startImportActions({}, { handleGetLocalAiSyncStatus });
  const ask = (surface: "mcp" | "in-app") =>
    registry.invoke("import.getLocalAiSyncStatus", { datastoreId: "notes" }, userContext(VAULT), { surface });
  expect(await ask("mcp")).toMatchObject({ data: { lastSyncStatus: "succeeded" } });
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  expect(await ask("mcp")).toMatchObject({ data: { lastSyncStatus: "idle" } });
  expect(await ask("in-app")).toMatchObject({ data: { lastSyncStatus: "succeeded" } });
});

it("lets AI programs begin, end and repeat only imports into their own vault, and into what is open to them", async () => {
  const inputs: Readonly<Record<string, object>> = {
    new: { vaultId: VAULT },
    update: { vaultId: VAULT, datastoreId: "notes" },
    elsewhere: { vaultId: "vault-9" },
  };
  const { registry, vault } = await startImportActions(
    {},
    {
      findInput: (importId) => inputs[importId] as never,
      handleCancelImport: async () => ({ success: true, message: "Cancelled" }),
      handleReprocess: async () => ({ accepted: true, importId: "again", message: "Started" }) as never,
      retryInterruptedImport: async () => ({ ok: true, importId: "again" }),
      handleStartImport: async () => ({ accepted: true, importId: "new", message: "Started" }) as never,
      sources: { createSchedule: async () => ({ success: true, taskIds: [] }) },
    },
  );
  const requestApproval = vi.fn(async () => ({ status: "approved" }) as const);
  registry.setHITLAdapter({ requestApproval });
  const listDone = async (surface: "mcp" | "in-app") => {
    const requests: [action: string, input: object][] = [
      ...Object.keys(inputs).map((importId): [string, object] => ["import.cancel", { importId }]),
      ["import.reprocess", { datastoreId: "notes" }],
      ["import.retryInterrupted", { datastoreId: "notes" }],
      ["import.start", { datastoreId: "notes", ...REQUEST }],
      ["import.createRoamSchedule", { datastoreId: "notes", ...SCHEDULE }],
    ];
    const done: string[] = [];
    for (const [action, input] of requests) {
      const result = await registry.invoke(action, input, userContext(VAULT), { surface });
      const { success, accepted, ok } = "data" in result ? (result.data as Record<string, boolean>) : {};
      if (success || accepted || ok) done.push(`${action} ${Object.values(input)[0]}`);
    }
    return done;
  };
  const own = ["import.cancel new", "import.cancel update"];
  const repeated = ["reprocess", "retryInterrupted", "start", "createRoamSchedule"].map(
    (name) => `import.${name} notes`,
  );
  expect(await listDone("mcp")).toEqual([...own, ...repeated]);
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  requestApproval.mockClear();
  expect(await listDone("mcp")).toEqual(["import.cancel new"]);
  // Nobody is asked about what can't be done.
  expect(requestApproval).toHaveBeenCalledOnce();
  expect(await listDone("in-app")).toEqual([...own, "import.cancel elsewhere", ...repeated]);
});

it("takes each datastore by the number that models know", async () => {
  const handleReprocess = vi.fn(
    async () => ({ accepted: true, importId: "again", message: "Started" }) as never,
  );
  const { datastore, registry } = await startImportActions({}, { handleReprocess });
  const requestApproval = vi.fn(async () => ({ status: "approved" }) as const);
  registry.setHITLAdapter({ requestApproval });
  const repeat = (datastoreId: unknown) =>
    registry.invoke("import.reprocess", { datastoreId }, userContext(VAULT), { surface: "mcp" });
  for (const name of [datastore, String(datastore)])
    expect(await repeat(name)).toMatchObject({ success: true });
  expect(handleReprocess.mock.calls).toEqual([[{ datastoreId: "notes" }], [{ datastoreId: "notes" }]]);
  expect(await repeat(99)).toMatchObject({ error: { message: expect.stringContaining('"99" not found') } });
  expect(requestApproval).toHaveBeenCalledTimes(2);
});

it("announces each artifact of an import once", () => {
  const finished = { vaultId: VAULT, datastoreGuid: "notes", artifactsReady: ["blocks", "report", "blocks"] };
  expect(buildArtifactsReadyNotice({ ...finished, eventSequence: null })).toEqual({
    vaultId: VAULT,
    datastoreGuid: "notes",
    artifacts: ["blocks", "report"],
  });
  expect(buildArtifactsReadyNotice({ ...finished, artifactsReady: [] })).toBeNull();
});
