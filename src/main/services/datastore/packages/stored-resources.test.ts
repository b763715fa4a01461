import { createHash } from "node:crypto";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { tempFileSystem } from "../../../filesystem/api/testing/temp-file-system.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { startDatastores, VAULT } from "../testing/start-datastores.ts";
import { findHighestEventNumber } from "./find-highest-event-number.ts";
import { getMimeType } from "./resource-mime-type.ts";

const PHOTO = `${createHash("sha256").update("photo").digest("hex")}.jpg`;

async function startWithPhoto(files: Record<string, string> = {}) {
  const datastores = await startDatastores();
  const mail = `${VAULT}/datastores/mail`;
  const inMail = Object.entries(files).map(([path, text]) => [`${mail}/${path}`, text]);
  const { folder, infrastructure } = tempFileSystem({
    [`${mail}/events/2/resources/${PHOTO}`]: "photo",
    ...Object.fromEntries(inMail),
  });
  bindServices({ FileSystemInfra: infrastructure });
  const resolve = (filename: string, datastoreGuid = "mail") =>
    datastores.ask(DatastoreIpcChannel.RESOLVE_RESOURCE, { datastoreGuid, filename });
  return { ...datastores, datastoreDir: join(folder, mail), resolve };
}

it("shows the window an attachment whose index was damaged, and writes the index anew", async () => {
  const { datastoreDir, resolve, subsystem } = await startWithPhoto({ "resource-index.json": "{" });
  const absolutePath = join(datastoreDir, "events/2/resources", PHOTO);
  const photo = { found: true, absolutePath, mimeType: "image/jpeg" };
  expect(await Promise.all([resolve(PHOTO), resolve(PHOTO)])).toEqual([photo, photo]);
  expect(subsystem.getIndexRebuildState("mail")).toEqual({ rebuiltOnOpen: true, reason: "parse" });
  expect(
    await subsystem.getResourceResolver()?.resolve({ datastoreDir, datastoreGuid: "mail", filename: PHOTO }),
  ).toEqual({ eventNumber: 2, absolutePath, source: "index" });

  writeFileSync(join(datastoreDir, "resource-index.json"), "[]");
  expect(await resolve(PHOTO)).toEqual(photo);
  expect(subsystem.getResourceResolver()?.getDatastoresNeedingIndexRebuild()).toEqual(["mail"]);
  expect(await resolve("../../../secret")).toEqual({ found: false });
});

it("shows nothing of a datastore whose files contradict the journal of an interrupted import", async () => {
  const marker = {
    schemaVersion: "kestrune.commit-journal.v1",
    importId: "import-3",
    newEventSequence: 3,
    predecessorEventSequence: 2,
    resurrectSourceEventSequences: [],
    phase: "new-manifest-written",
    startedAt: "2026-01-01T00:00:00.000Z",
  };
  const { datastoreDir, resolve, subsystem } = await startWithPhoto({
    ".import-commit-import-3.json": JSON.stringify(marker),
  });
  await expect(resolve(PHOTO)).rejects.toThrow("Reconciliation corruption for importId=import-3");
  await expect(subsystem.ensureResourceIndexForDatastore(datastoreDir, "mail")).rejects.toMatchObject({
    name: "ReconciliationCorruptionError",
    marker,
  });
  expect(existsSync(join(datastoreDir, "resource-index.json"))).toBe(false);
});

it.each([
  [["1", "2", "10", "tmp", "3a"], 10],
  [["tmp"], null],
  [undefined, null],
])("finds the newest event among %j", async (names, highest) => {
  const files = { exists: async () => names !== undefined, listDirectory: async () => names ?? [] };
  const path = `vault://${VAULT}/datastores/mail/events`;
  const logger = OTelLoggerFactory.getLogger("test");
  expect(await findHighestEventNumber(files, path, "request-1", logger)).toBe(highest);
});

it.each([
  ["JPG", "image/jpeg"],
  ["heic", "application/octet-stream"],
  [".png", "application/octet-stream"],
])("shows a file with the extension %s as %s", (extension, mimeType) => {
  expect(getMimeType(extension)).toBe(mimeType);
});
