import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { expect, it } from "vitest";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import { initializeActorsDatabase } from "../../database/initialize-actors-database.ts";
import { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { addUser } from "../../database/testing/temp-actors-database.ts";
import { tempFolder, tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { MAX_LOG_FILE_BYTES } from "./logs/bundle-log-file.ts";
import { startBundles } from "./testing/start-bundles.ts";

const VAULT = "vault-1a";
const OWNER = "user-0123456789";
const ALWAYS_THERE = ["recent-operations.json", "lancedb-selftest.json", "error-summary.json"];

const KEPT_BACK = {
  token: "ntn_4471bTokenOfTheWorkspace",
  olderToken: "secret_OfTheOlderWorkspace",
  bearer: "eyJhbGciOiJIUzI1NiJ9.c2VjcmV0",
  key: "sk-proj-1234567890abcdefghij",
  password: "correct horse",
  question: "Why does my knee hurt at night?",
  text: "Dear diary, today I left him.",
  person: "wilhelmina",
  address: "wilma@letters.example",
  fileName: "divorce.pdf",
  subject: "Us two",
  picture: "him asleep.jpg",
  diary: "Dear diary",
  note: "Wedding.base",
  collection: "Affair",
  project: "Escape",
  inboxFile: "Testament",
};

/** A vault of somebody who has used the application for a while. */
async function furnishVault() {
  const dbInfra = tempInfrastructure({}, VAULT);
  const container = DIContainer.getInstance();
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeActorsDatabase(api);
  await initializeVaultDatabase(api, VAULT);
  addUser(api, OWNER);
  const preferences = { server: { apiKey: KEPT_BACK.key, password: KEPT_BACK.password }, theme: "dark" };
  await new SettingsStorage(dbInfra).updateUserSettings(OWNER, { preferences });

  const { connectionManager, migrationManager } = dbInfra;
  const vault = connectionManager.getConnection(`${VAULT}.db`);
  const datasource = addRow(vault, "datasource", { name: "Mails" });
  const sourceUri = `/home/${KEPT_BACK.person}/mails.mbox`;
  const datastore = addRow(vault, "datastore", {
    name: "Old mails",
    guid: "store-1",
    status: "ready",
    datasource,
    source_uri: sourceUri,
  });
  addRow(vault, "block", { datastore, content: KEPT_BACK.text });
  const projectName = `${KEPT_BACK.project} [Internal]`;
  const ofProject = { name: projectName, guid: "store-2", source_domain: "project" };
  const projectDatastore = addRow(vault, "datastore", { ...ofProject, status: "ready", datasource });
  vault.raw.pragma("foreign_keys = OFF");
  addRow(vault, "block", { datastore: 99 });
  const event = addRow(vault, "event", { guid: "event-1", type: 1, ctime: 5 });
  addRow(vault, "event_import", { event_id: event, datastore, added_blocks: 1 });
  const earlierEvent = addRow(vault, "event", { guid: "event-2", type: 1, ctime: 4 });
  addRow(vault, "event_import", { event_id: earlierEvent, datastore: projectDatastore, added_blocks: 1 });

  await migrationManager.migrate("eventstore.db", "eventstore");
  const question = { prompt: KEPT_BACK.question, stepCount: 3, datastoreName: "Old mails" };
  addRow(connectionManager.getConnection("eventstore.db"), "operations", {
    correlation: "run-1",
    type: "agent.execution",
    status: "running",
    started_at: 1,
    data: JSON.stringify(question),
  });
  addRow(connectionManager.getConnection("eventstore.db"), "operations", {
    correlation: "file-1",
    type: "inbox.run",
    status: "completed",
    summary: KEPT_BACK.inboxFile,
  });
  addRow(connectionManager.getConnection("eventstore.db"), "operations", {
    correlation: "export-1",
    type: "export",
    status: "completed",
    summary: `${KEPT_BACK.project} completed`,
    data: JSON.stringify({ datastoreName: KEPT_BACK.project, datastoreGuid: "store-2" }),
  });

  const dbPath = connectionManager.getDatabasePath(`${VAULT}.db`);
  const activeVault = {
    id: VAULT,
    name: "Life",
    databasePath: dbPath,
    dataPath: `/Users/${KEPT_BACK.person}/Life`,
    ownerId: OWNER,
    active: true,
    createdAt: 1,
    updatedAt: 2,
  };
  const bindServices = () => {
    container.bind(ServiceTokens.DatabaseInfra, dbInfra, { type: "singleton" });
    const vaults = { getActiveVaultId: () => VAULT } as never;
    container.bind(ServiceTokens.VaultSubsystem, vaults, { type: "singleton" });
  };
  return { bindServices, dbPath, vaults: { getVaultInfo: async () => activeVault } };
}

const failureToParse = (text: string): unknown => {
  try {
    return JSON.parse(text);
  } catch (error) {
    return (error as Error).message;
  }
};

it("tells all about an installation but secrets, private texts and the names of its people", async () => {
  const { bindServices, vaults } = await furnishVault();
  const { create, unpack, writeLog, listTemporaryFiles } = await startBundles(vaults);
  bindServices();
  const { token, olderToken, bearer, question, text, person, address, key, password, fileName, diary } =
    KEPT_BACK;
  const records = [
    { level: "error", timestamp: "1", message: `Sync with ${token} and ${olderToken} failed` },
    { severityText: "WARN", timestamp: "2", body: `authorization: bearer ${bearer}` },
    { level: "info", message: `Read C:\\Users\\${person}\\a.db and \\\\nas\\users\\${person}\\b.db` },
    {
      level: "info",
      message: `The message “${KEPT_BACK.subject}” lacks its pictures: a.png, ${KEPT_BACK.picture}`,
    },
    {
      level: "info",
      message: "Left out",
      details: { links: [KEPT_BACK.note], first: `${fileName}:record-1` },
    },
    { level: "info", message: `Stage warning: 2 files were not found: Plans, ${KEPT_BACK.note}` },
    { level: "info", message: "Unreadable", error: failureToParse(diary) },
    {
      level: "info",
      message: "Searched",
      attributes: { userQuery: question, found: [{ referencedBy: text }] },
    },
    {
      level: "info",
      message: "Named",
      instrumentationScope: { name: "core" },
      attributes: {
        name: KEPT_BACK.collection,
        newLabel: KEPT_BACK.project,
        names: [KEPT_BACK.project],
        expected: KEPT_BACK.project,
        project: { name: KEPT_BACK.project },
        artifactName: KEPT_BACK.inboxFile,
        toolName: "vault_search",
        datasourceName: "word",
        datastoreName: KEPT_BACK.project,
        datastore: { name: KEPT_BACK.project, guid: "store-2" },
        error: `No job for artifact "${KEPT_BACK.inboxFile}": can't open '/life/Inbox/${KEPT_BACK.inboxFile}'`,
        reason: `ENOENT: no such file or directory, rename '/scans/${KEPT_BACK.inboxFile}' -> '/a/config/temp/b'`,
      },
    },
    { level: "info", message: "Read", attributes: { count: 2, stage: "parsing", fileName } },
    { level: "info", message: `Mail of ${address}`, attributes: { apiKeys: [key], nested: { password } } },
  ];
  const lines = [...records.map((record) => JSON.stringify(record)), `at /home/${person}/code.ts`];
  const log = writeLog("application-DATE.log", lines.join("\n"));
  writeLog(
    "audit-DATE.ndjson",
    JSON.stringify({ "http.request": JSON.stringify({ path: `C:\\Users\\${person}\\x` }) }),
  );

  expect(await create()).toMatchObject({ outcome: "saved" });
  const files = unpack();
  for (const [name, content] of files) {
    for (const secret of Object.values(KEPT_BACK)) expect(content, name).not.toContain(secret);
  }
  const parse = (name: string) => JSON.parse(files.get(name) ?? "null");
  expect(parse("manifest.json")).toMatchObject({ appVersion: "1.2.3", logsTailed: [], logRetentionDays: 7 });
  expect([...files.keys()]).toEqual([
    "screenshot.png",
    "system-info.json",
    "manifest.json",
    expect.stringMatching(/^logs\/audit/),
    `logs/${log}`,
    "vault-metadata.json",
    "db-diagnostics.json",
    "settings-snapshot.json",
    "import-history.json",
    ...ALWAYS_THERE,
  ]);
  expect(files.get(`logs/${log}`)).toContain(
    "C:\\\\Users\\\\<user>\\\\a.db and \\\\\\\\<host>\\\\Users\\\\<user>\\\\b.db",
  );
  expect(files.get(`logs/${log}`)).toContain('{"count":2,"stage":"parsing","fileName":"[REDACTED]"}');
  for (const named of [
    '{"name":"core"}',
    '"toolName":"vault_search"',
    '"datasourceName":"word"',
    '"guid":"store-2"',
    "rename '/scans/[name]' -> '/a/config/temp/b'",
  ]) {
    expect(files.get(`logs/${log}`)).toContain(named);
  }
  expect(parse("vault-metadata.json")).toMatchObject({ name: "Life", dataPath: "/Users/<user>/Life" });
  expect(parse("db-diagnostics.json")).toMatchObject({
    integrityCheck: "ok",
    versionMatch: true,
    orphanedBlockCount: 1,
    datastoreSummary: [
      { guid: "store-1", name: "Old mails", datasource_name: "Mails", block_count: 1 },
      { guid: "store-2", name: "Project" },
    ],
  });
  expect(parse("settings-snapshot.json")).toMatchObject({
    userId: "user-012...",
    preferences: { server: { apiKey: "[REDACTED]" }, theme: "dark" },
  });
  expect(parse("import-history.json")).toMatchObject({
    imports: [
      { guid: "event-1", added_blocks: 1, source_uri: "/home/<user>/mails.mbox" },
      { guid: "event-2", datastore_name: "Project" },
    ],
    updates: [],
    totalImportEvents: 2,
  });
  expect(parse("recent-operations.json")).toMatchObject({
    available: true,
    recentOperations: expect.arrayContaining([
      expect.objectContaining({
        type: "export",
        datastoreGuid: "store-2",
        summary: null,
        datastoreName: null,
      }),
    ]),
    runningOperations: [{ type: "agent.execution", dataSummary: "stepCount: 3" }],
  });
  expect(parse("lancedb-selftest.json")).toMatchObject({ ok: true });
  expect(parse("error-summary.json")).toMatchObject({
    totalErrorCount: 1,
    totalWarnCount: 1,
    filesScanned: 2,
    linesSkipped: 1,
    recentErrors: [
      { timestamp: "2", level: "warn", message: "authorization: Bearer [redacted-token]", source: log },
      { timestamp: "1", message: "Sync with [redacted-token] and [redacted-secret] failed" },
    ],
  });
  expect(listTemporaryFiles()).toEqual([]);
});

it("comes about in an installation where hardly anything works", async () => {
  const dbPath = join(tempFolder(), "damaged.db");
  writeFileSync(dbPath, "This is no database at all. ".repeat(100));
  const damaged = { id: VAULT, name: "Life", databasePath: dbPath, dataPath: "/gone", createdAt: 1 };
  const { create, focused, unpack } = await startBundles({ getVaultInfo: async () => damaged as never });
  DIContainer.getInstance().bind(ServiceTokens.VaultSubsystem, { getActiveVaultId: () => VAULT } as never, {
    type: "singleton",
  });
  focused.mockReturnValue({ isMinimized: () => true });
  expect(await create()).toMatchObject({ outcome: "saved" });
  const files = unpack();
  expect(JSON.parse(files.get("manifest.json")!).filesIncluded).toEqual([
    "system-info.json",
    "vault-metadata.json",
    "db-diagnostics.json",
    "import-history.json",
    ...ALWAYS_THERE,
  ]);
  expect(JSON.parse(files.get("db-diagnostics.json")!)).toMatchObject({
    integrityCheck: "error: file is not a database",
    schemaVersion: null,
    tableCounts: {},
  });
  expect(JSON.parse(files.get("recent-operations.json")!)).toMatchObject({
    available: false,
    error: "eventstore.db raw connection is unavailable",
  });
});

it("packs the end of large logs, whatever files they go on in, the newest first, and none that are old", async () => {
  const { create, unpack, writeLog } = await startBundles();
  const line = `${JSON.stringify({ level: "info", message: "x".repeat(100) })}\n`;
  const large = writeLog("application-DATE.log", line.repeat((2 * MAX_LOG_FILE_BYTES) / line.length));
  const whole = writeLog("error-DATE.log", "é".repeat(MAX_LOG_FILE_BYTES / 2), 6);
  writeLog("error-DATE.log", "old", 7);
  const newest = writeLog("application-DATE.log.2", line);
  const audit = writeLog("audit-DATE.ndjson.1", line);
  const packed = writeLog("application-DATE.log.1.gz", gzipSync(`Bearer ${KEPT_BACK.bearer}\n`));
  writeLog("application-DATE.log.gz", "still being packed");
  await create();
  const files = unpack();
  const unpacked = packed.replace(".gz", "");
  expect([...files.keys()].filter((name) => name.startsWith("logs/"))).toEqual(
    [audit, newest, unpacked, large, whole].map((name) => `logs/${name}`),
  );
  expect(files.get(`logs/${newest}`)).toBe(line);
  expect(files.get(`logs/${unpacked}`)).toBe("Bearer [redacted-token]\n");
  expect(files.get(`logs/${whole}`)).toHaveLength(MAX_LOG_FILE_BYTES / 2);
  const tail = files.get(`logs/${large}`)!;
  expect(tail.startsWith(line)).toBe(true);
  expect(MAX_LOG_FILE_BYTES - tail.length).toBeLessThan(line.length);
  expect(JSON.parse(files.get("manifest.json")!).logsTailed).toMatchObject([
    { name: large, includedBytes: MAX_LOG_FILE_BYTES },
  ]);
});
