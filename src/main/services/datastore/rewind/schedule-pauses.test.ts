import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { SchedulePauses } from "./schedule-pauses.ts";

const GUID = "notes";
const IMPORT = "import-1";
const { signal } = new AbortController();

let db: QueryConnection;
let vault: { readonly path: string; readonly connect: () => QueryConnection };
let folder: string;
let enabled: Set<string>;
let deeds: string[];
/** The update of the hourly schedule that somebody has accepted, if any. */
let update: { waitingOnGate: boolean } | undefined;
/** How often somebody asks for the run of a schedule before that asks for its update. */
let beginning: number;

beforeEach(() => {
  db = tempVault();
  vault = { path: tempFolder(), connect: () => db };
  folder = join(vault.path, "datastores", GUID);
  mkdirSync(folder, { recursive: true });
  enabled = new Set(["hourly", "nightly"]);
  deeds = [];
  update = undefined;
  beginning = 0;
  bindServices({
    SchedulerSubsystem: {
      isShuttingDown: false,
      getTask: (taskId) => (taskId === "deleted" ? undefined : ({ enabled: enabled.has(taskId) } as never)),
      disableTask: async (taskId) => void (enabled.delete(taskId) && deeds.push(`pause ${taskId}`)),
      enableTask: async (taskId) => void (enabled.add(taskId) && deeds.push(`continue ${taskId}`)),
      isTaskExecuting: () => {
        if (beginning === 0) return false;
        beginning -= 1;
        if (beginning === 0) update = { waitingOnGate: true };
        return true;
      },
    },
    ImportV2Subsystem: {
      findImportInto: () => (update ? IMPORT : undefined),
      findInput: () => ({ metadata: { scheduleTaskId: "hourly" } }) as never,
      handleGetStatus: () => ({ ...update, stage: "unpacking" }) as never,
      handleCancelImport: async ({ importId }) => {
        update = undefined;
        deeds.push(`drop ${importId}`);
        return { success: true, message: "" };
      },
    },
  });
  return () => DIContainer.getInstance().reset();
});

const open = () => new SchedulePauses(OTelLoggerFactory.getLogger("test"));

const addRewind = () =>
  addRow(db, "event_rewind", {
    event_id: addRow(db, "event", { type: addRow(db, "event_type", {}) }),
    datastore: null,
    datastore_guid: GUID,
  });

it.each([
  ["waits for its turn", { waitingOnGate: true }, 0],
  ["is only about to be asked for", undefined, 2],
])(
  "drops an update of a paused schedule that %s, and has the schedule go on after a failure",
  async (_, accepted, asksBefore) => {
    update = accepted;
    beginning = asksBefore;
    const pauses = open();
    await pauses.begin(vault, GUID, { tasksToPause: ["hourly"] }, signal);
    expect(deeds).toEqual(["pause hourly", `drop ${IMPORT}`]);
    await pauses.end(vault, GUID);
    expect(deeds.at(-1)).toBe("continue hourly");
    expect(readdirSync(folder)).toEqual([]);
  },
);

it("leaves alone an update that works already, and schedules that were paused before", async () => {
  update = { waitingOnGate: false };
  enabled.delete("nightly");
  const pauses = open();
  await pauses.begin(vault, GUID, { tasksToPause: ["hourly", "nightly"] }, signal);
  await pauses.end(vault, GUID);
  expect(deeds).toEqual(["pause hourly", "continue hourly"]);
});

it.each([
  ["go on if that had come to nothing", false, ["hourly", "nightly"]],
  ["stay paused if the source has gone back, and those of its state then go on", true, ["nightly", "weekly"]],
])("schedules whose rewind was killed %s", async (_, isCompleted, expected) => {
  const changes = { tasksToPause: ["hourly", "deleted"], tasksToContinue: ["weekly"] };
  await open().begin(vault, GUID, changes, signal);
  if (isCompleted) addRewind();
  await open().settle(vault, GUID);
  expect([...enabled].sort()).toEqual(expected);
  expect(readdirSync(folder)).toEqual([]);
});
