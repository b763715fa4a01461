import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { reconcileDatastoreCommitJournals } from "../packages/commit-journal-reconcile.ts";
import { ensureResourceIndex } from "../packages/ensure-resource-index.ts";
import { FAULT_LABELS } from "../packages/fault-labels.ts";
import { processPendingCompactions } from "../packages/process-pending-compactions.ts";
import { type CrashImages, takeCrashImages } from "./testing/crash-images.ts";
import { expectSoundHistory } from "./testing/expect-sound-history.ts";
import { contentsOf, type Note, NotesVault } from "./testing/notes-import.ts";
import { runDoomedImport } from "./testing/run-doomed-import.ts";

const root = mkdtempSync(join(tmpdir(), "kestrune-test-"));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/** The package is there, its record in the vault is not. */
const PACKAGE_COMMITTED = "BEGIN IMMEDIATE";

const OLD: readonly Note[] = [
  { id: "a", content: "Alpha", children: [{ id: "a1", content: "One" }] },
  { id: "b", content: "Beta" },
];
const NEW: readonly Note[] = [
  { id: "a", content: "Alpha", children: [{ id: "a1", content: "Uno" }] },
  { id: "c", content: "Gamma" },
];

/** More than are written at once. */
function manyNotes(text: string): Note[] {
  return Array.from({ length: 12 }, (_, page) => ({
    id: `p${page}`,
    content: `Page ${page}`,
    children: Array.from({ length: 50 }, (_, index) => ({ id: `p${page}-${index}`, content: text })),
  }));
}

function randomMoments(count: number, withinMs: number): number[] {
  return Array.from({ length: count }, () => Math.round(Math.random() * withinMs));
}

async function withVault(
  work: (vault: NotesVault) => Promise<void>,
  folder = mkdtempSync(join(root, "vault-")),
): Promise<void> {
  const vault = new NotesVault(folder);
  await vault.open();
  try {
    await work(vault);
  } finally {
    await vault.client.close();
  }
}

/** What the next start does before anybody reads the datastore. */
async function openDatastore({ folder }: NotesVault, datastoreGuid: string): Promise<void> {
  const datastoreDir = join(folder, "datastores", datastoreGuid);
  await reconcileDatastoreCommitJournals(datastoreDir);
  await processPendingCompactions(datastoreDir);
  await ensureResourceIndex({ datastoreDir });
}

async function importOldNotes(vault: NotesVault, before: readonly Note[], after: readonly Note[]) {
  vault.writeSource(before, ["kept", "gone"]);
  const datastoreId = (await vault.import()).datastoreGuid!;
  vault.writeSource(after, ["kept", "new"]);
  return datastoreId;
}

async function expectSurvivedUpdate(
  vault: NotesVault,
  datastoreId: string,
  before: readonly Note[],
  after: readonly Note[],
) {
  await openDatastore(vault, datastoreId);
  const states = [contentsOf(before), contentsOf(after)];
  expect(states).toContainEqual(vault.contents());
  await vault.import({ datastoreId });
  await expectSoundHistory(vault, datastoreId, states, ["kept", "gone", "new"]);
  expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
}

/** Nobody has opened the datastore before the import is repeated. */
async function expectSurvivedFirstImport(vault: NotesVault, datastoreId: string, notes: readonly Note[]) {
  await vault.import({ datastoreId });
  await expectSoundHistory(vault, datastoreId, [contentsOf(notes)], ["sun", "moon"]);
  expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
}

describe("an update that is killed", () => {
  const points = [
    FAULT_LABELS.LOCK_ACQUIRED,
    FAULT_LABELS.PREFLIGHT_DONE,
    FAULT_LABELS.PHASE_STARTING_MARKER_WRITTEN,
    FAULT_LABELS.RESOURCES_COPIED,
    FAULT_LABELS.PHASE_RESOURCES_WRITTEN_MARKER,
    FAULT_LABELS.N1_MANIFEST_WRITTEN,
    FAULT_LABELS.PHASE_NEW_MANIFEST_MARKER,
    FAULT_LABELS.INDEX_WRITTEN,
    FAULT_LABELS.PHASE_INDEX_WRITTEN_MARKER,
    PACKAGE_COMMITTED,
    FAULT_LABELS.COMPACTION_BEFORE_REWRITE,
    FAULT_LABELS.PREDECESSOR_MANIFEST_REWRITTEN,
    FAULT_LABELS.COMPACTION_AFTER_REWRITE,
    FAULT_LABELS.COMPACTION_BEFORE_DELETE,
    FAULT_LABELS.LOCK_BEFORE_RELEASE,
  ];
  let datastoreId: string;
  let images: CrashImages;
  beforeAll(() =>
    withVault(async (vault) => {
      datastoreId = await importOldNotes(vault, OLD, NEW);
      images = await takeCrashImages(vault, points, datastoreId, () => vault.import({ datastoreId }));
    }),
  );

  it.each(points)("at %s loses nothing", (point) =>
    withVault((vault) => expectSurvivedUpdate(vault, datastoreId, OLD, NEW), images.get(point)),
  );
});

describe("a first import that is killed", () => {
  const points = [FAULT_LABELS.RESOURCES_COPIED, FAULT_LABELS.INDEX_WRITTEN, PACKAGE_COMMITTED];
  const datastoreId = randomUUID();
  let images: CrashImages;
  beforeAll(() =>
    withVault(async (vault) => {
      vault.writeSource(NEW, ["sun", "moon"]);
      images = await takeCrashImages(vault, points, datastoreId, () => vault.import({}, datastoreId));
    }),
  );

  it.each(points)("at %s can be repeated", (point) =>
    withVault((vault) => expectSurvivedFirstImport(vault, datastoreId, NEW), images.get(point)),
  );
});

describe("a process that is killed after", () => {
  const one = manyNotes("One");
  const two = manyNotes("Two").slice(1);

  it.concurrent.each(randomMoments(2, 300))(
    "%i ms of a large first import lets it be repeated",
    (killAfterMs) =>
      withVault(async (vault) => {
        vault.writeSource(one, ["sun", "moon"]);
        const importId = randomUUID();
        await runDoomedImport(vault, { importId, killAfterMs });
        await expectSurvivedFirstImport(vault, importId, one);
      }),
  );

  it.concurrent.each(randomMoments(2, 300))("%i ms of a large update loses nothing", (killAfterMs) =>
    withVault(async (vault) => {
      const datastoreId = await importOldNotes(vault, one, two);
      await runDoomedImport(vault, { importId: randomUUID(), datastoreId, killAfterMs });
      await expectSurvivedUpdate(vault, datastoreId, one, two);
    }),
  );
});
