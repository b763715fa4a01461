import { expect, it } from "vitest";
import { type BaseDatastoreImportSchedule, BaseDatastoreImportScheduleSchema } from "./import-schedule.ts";
import { resolveScheduledImportRequest } from "./resolve-scheduled-import-request.ts";

const backup = (path: string) => ({
  path,
  name: "backup.msgpack",
  size: 7,
  format: "msgpack" as const,
  modifiedTime: new Date(0),
});

const discovery = {
  getLatestBackupFile: async (path: string) =>
    path === "/roam/yard" ? backup("/roam/yard/b.msgpack") : null,
  getGraphByName: async (name: string) =>
    name === "moved" ? { name, path: "/new", latestBackupFile: backup("/new/b.msgpack") } : null,
};

type Details = Partial<BaseDatastoreImportSchedule>;

function resolve(datasourceName: string, details: Details) {
  const record = {
    vaultId: "vault-1a",
    datasourceName,
    source: { type: "uri" },
    _taskId: "task-1",
    datastoreConfig: { name: "Mine" },
    ...details,
  };
  return resolveScheduledImportRequest(record, {
    resolveRoamDiscoveryService: async () => discovery,
    findPlace: async (_, guid) => (guid === "moved" ? "/b/notes" : undefined),
  });
}

const roamFile = (path: string) => ({
  source: { type: "file", path, name: "backup.msgpack", size: 7, mimeType: "msgpack" },
});
const data = (mode: string) => ({ type: "data", data: { mode } });
const folder = { type: "directory", location: "/a/b/../notes/" };
const notes = { type: "directory", path: "/a/notes", recursive: true };

it.each<[string, Details, object]>([
  [
    "roam-research",
    { graphName: "yard", source: { type: "directory", location: "/roam/yard" } },
    roamFile("/roam/yard/b.msgpack"),
  ],
  [
    "roam-research",
    { graphName: "moved", source: { type: "directory", location: "/roam/gone" } },
    roamFile("/new/b.msgpack"),
  ],
  [
    "imessage",
    { source: { type: "system-path", location: "/chat.db" } },
    {
      source: data("direct-database"),
      pluginConfig: { importMode: "direct-database", iMessageDbPath: "/chat.db" },
    },
  ],
  [
    "imessage",
    { source: { type: "system-path", location: "/old-phone" }, datastoreId: "moved" },
    {
      source: data("direct-database"),
      pluginConfig: { importMode: "direct-database", iMessageDbPath: "/b/notes" },
      datastoreId: "moved",
    },
  ],
  ["apple-notes", { source: { type: "system-path" } }, { source: data("default-database") }],
  [
    "filesystem",
    {
      source: folder,
      pluginConfig: { includeHidden: true },
      regionScope: { rootId: 7 },
      _triggeredBy: "manual",
    },
    { source: notes, pluginConfig: { includeHidden: true }, regionScope: { rootId: 7 } },
  ],
  [
    "filesystem",
    { source: folder, datastoreId: "moved", _triggeredBy: "manual" },
    {
      source: { ...notes, path: "/b/notes" },
      datastoreId: "moved",
      metadata: { scheduleTaskId: "task-1", triggeredBy: "user" },
    },
  ],
  ["codex-local", { source: folder, regionScope: { rootId: 7 } }, { source: notes }],
  [
    "readwise",
    { dataset: "reader", updatedAfter: "2026-01-01", pluginConfig: { dataset: "highlights" } },
    {
      source: data("remote-api"),
      pluginConfig: { readwiseSourceType: "api", dataset: "reader", updatedAfter: "2026-01-01" },
    },
  ],
  ["telegram", { source: notes, datastoreId: "chats" }, { source: notes, datastoreId: "chats" }],
])("imports %s as by hand", async (datasourceName, details, request) => {
  expect(await resolve(datasourceName, details)).toEqual({
    vaultId: "vault-1a",
    datasourceName,
    datastoreName: "Mine",
    datastoreDescription: "",
    importType: "auto",
    metadata: { scheduleTaskId: "task-1" },
    ...request,
  });
});

it.each<[string, Details, string]>([
  ["roam-research", { graphName: "lost" }, "No backup file found for graph: lost"],
  ["roam-research", {}, "Missing graphName for Roam scheduled import"],
  ["readwise", {}, "Missing or invalid dataset for Readwise scheduled import"],
])("says what %s lacks", async (datasourceName, details, message) => {
  await expect(resolve(datasourceName, details)).rejects.toThrow(message);
});

it("confines only imports of folders to a part of their datastore", () => {
  const record = { vaultId: "1", source: folder, datastoreConfig: { name: "" }, regionScope: { rootId: 7 } };
  const parse = (datasourceName: string) =>
    BaseDatastoreImportScheduleSchema.safeParse({ ...record, datasourceName });
  expect(parse("filesystem").success).toBe(true);
  expect(parse("roam-research").error?.issues).toMatchObject([{ path: ["regionScope"] }]);
});
