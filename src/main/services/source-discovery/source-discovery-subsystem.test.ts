/*
 * Drives source discovery from scan to import and back: each test writes files, scans them and
 * checks what is reported, mostly as "path: state". Requests go through `ask` by channel name,
 * `started` shows which imports were asked for, and `endImport` tells how one of them ended. That
 * end is taken in asynchronously, so tests wait on `listApplied` or poll before they rely on it.
 * Within a test the vault and the files carry over from one scan to the next, so the order of
 * steps matters.
 */
import { hash } from "node:crypto";
import { chmodSync, rmSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { ImportV2EventType } from "../../../../shared/channels/import.ts";
import type {
  DatastoreCandidate,
  DiscoveryReport,
} from "../../../../shared/source-discovery/discovery-report.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { noteFiles } from "../../features/import-v2/shared/source-files/noted-files.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { SourceDiscoveryStore } from "./store/source-discovery-store.ts";
import { startSourceDiscovery } from "./testing/start-source-discovery.ts";

const { OPERATION_COMPLETED, OPERATION_FAILED, UPDATE_OPERATION_COMPLETED } = ImportV2EventType;
/**
 * The same name gives the same bytes, and so the same hash. Tests make a copy by repeating the
 * name and a change by altering it, while the name of the source comes from the file: "work.ics"
 * gives "work".
 */
const calendar = (name: string) => `BEGIN:VCALENDAR\nX-WR-CALNAME:${name}\nEND:VCALENDAR\n`;

it("finds what an importer can read, each content once", async () => {
  const { folder, scan, write } = await startSourceDiscovery();
  write("a/work.ics", calendar("Work"));
  write("b/copy of work.ics", calendar("Work"));
  write("b/friends.VCF", "BEGIN:VCARD\n");
  write("b/no calendar.ics", "<html>Please log in</html>");
  write("b/empty.ics", "");
  // Has the very bytes of NoteStore.sqlite below, yet only that one is expected, so here the file
  // name decides and not the content.
  write("b/cookies.sqlite", "SQLite format 3\0");
  write("b/NoteStore.sqlite", "SQLite format 3\0");
  write("node_modules/sample/sample.ics", calendar("Sample"));
  write("b/in the cloud.ics", "");
  // Grows the empty file to 100,000 bytes without writing data: it has a size, but reads as
  // nothing but zeros.
  truncateSync(join(folder, "b/in the cloud.ics"), 100_000);
  // A link back to the scanned folder. A walk that followed it would come by the same files again
  // and again.
  symlinkSync(folder, join(folder, "b/loop"));
  // The second root lies within the first. Its file is still reported once, though the status
  // keeps both roots as they were given.
  const { names, status } = await scan([folder, join(folder, "a")]);
  expect(names).toEqual(["a/work.ics: new", "b/NoteStore.sqlite: new", "b/friends.VCF: new"]);
  expect(status).toMatchObject({
    status: "completed",
    foundCount: 3,
    rootPaths: [folder, join(folder, "a")],
  });
});

it("goes on past folders that it may not enter, and says so", async () => {
  const { scan, write } = await startSourceDiscovery();
  write("open/work.ics", calendar("Work"));
  // `write` returns the path of the file, so ".." leads to the folder that holds it.
  const closed = join(write("closed/home.ics", calendar("Home")), "..");
  chmodSync(closed, 0);
  const { names, status } = await scan();
  // Without its rights back, the folder could not be emptied by an ordinary user when the test is
  // over.
  chmodSync(closed, 0o700);
  // Mode bits do not hold root back, so under root both files are found and nothing is skipped.
  // Where `getuid` does not exist, as on Windows, this is false.
  const isRoot = process.getuid?.() === 0;
  expect(names).toEqual(isRoot ? ["closed/home.ics: new", "open/work.ics: new"] : ["open/work.ics: new"]);
  expect(status.skippedRoots).toBe(isRoot ? undefined : 1);
});

it("knows what became of a file at the next scan", async () => {
  const { addDatastore, ask, endImport, listApplied, scan, started, vault, write } =
    await startSourceDiscovery();
  const path = write("work.ics", calendar("Work"));
  const { scanId, ids: selections } = await scan();
  expect(await ask("APPLY_SELECTION", { scanId, selections })).toEqual({ dispatched: 1, skipped: 0 });
  // Whoever clicks twice wants one import.
  expect(await ask("APPLY_SELECTION", { scanId, selections })).toEqual({ dispatched: 0, skipped: 1 });
  expect(started).toMatchObject([
    { datasourceName: "ics-calendar", datastoreName: "work", source: { path } },
  ]);
  // Puts in the source that the import would have made, before its end is reported. The guid
  // equals the import id, as it does for a first import.
  addDatastore("import-1", { source_uri: path });
  endImport(OPERATION_COMPLETED, { importId: "import-1", datastoreGuid: "import-1" });
  await vi.waitFor(() => expect(listApplied()).toEqual(["done"]));
  expect((await scan()).names).toEqual(["work.ics: unchanged"]);

  // The imported content now lies at a new path, while the old path holds other content. The path
  // ties work.ics to its source as an update; the moved copy matches by content alone, which
  // leaves the choice to the user.
  write("moved/work.ics", calendar("Work"));
  write("work.ics", calendar("Work, and more"));
  const next = await scan();
  expect(next.names).toEqual(["moved/work.ics: choose", "work.ics: update"]);
  // Pairs the new ids with the earlier scan. Ids count only within the scan that found them, so
  // these are neither dispatched nor skipped.
  const ofEarlierScan = { scanId, selections: next.ids };
  expect(await ask("APPLY_SELECTION", ofEarlierScan)).toEqual({ dispatched: 0, skipped: 0 });
  // What has to be chosen first waits.
  const applied = await ask("APPLY_SELECTION", { scanId: next.scanId, selections: next.ids });
  expect(applied).toEqual({ dispatched: 1, skipped: 1 });
  expect(started[1]).toMatchObject({ datastoreId: "import-1", source: { path } });
  // An update has an import id of its own but ends in the source that was already there, hence two
  // different guids.
  endImport(UPDATE_OPERATION_COMPLETED, { importId: "import-2", datastoreGuid: "import-1" });
  await vi.waitFor(() => expect(listApplied()).toContain("done"));
  expect((await scan()).names).toContain("work.ics: unchanged");

  write("work.ics", calendar("Work again"));
  const { report } = await scan();
  const finding = report.findings.find(({ source_path }) => source_path === path)!;
  // The file changes once more between scan and update. The last scan can only call it unchanged
  // if the import is recorded with the content present when the update began, not with that of the
  // finding.
  write("work.ics", calendar("Work once more"));
  const { importId } = await ask<{ importId: string }>("UPDATE_FINDING", { findingId: finding._id });
  expect(started[2]).toMatchObject({ datastoreId: "import-1", source: { path } });
  endImport(UPDATE_OPERATION_COMPLETED, { importId, datastoreGuid: "import-1" });
  // Each try is a whole scan, hence a timeout far above the usual one for polling.
  await expect.poll(async () => (await scan()).names, { timeout: 20_000 }).toContain("work.ics: unchanged");

  // A source that is being deleted no longer counts, so both files are new again despite their
  // recorded imports.
  vault.run("UPDATE datastore SET status = 'deleting'");
  expect((await scan()).names).toEqual(["moved/work.ics: new", "work.ics: new"]);
});

it("knows each file that a source was made of, whoever had it imported, and tells of no copy beside it", async () => {
  const { addDatastore, folder, scan, vault, write } = await startSourceDiscovery();
  const old = write("b/work.ics", calendar("Work"));
  const home = write("b/home.ics", calendar("Home"));
  // Sorts before b/work.ics and has its content, but must not be reported in its stead: the path
  // that the source was made of comes first.
  write("a/work (1).ics", calendar("Work"));
  const note = (datastore: number, name: string, path: string, text: string) =>
    noteFiles(vault, datastore, [{ name, path, checksum: hash("sha256", text) }]);
  // Several files make a source without an address.
  const both = addDatastore("both", { source_uri: "" });
  note(both, "work.ics", old, calendar("Work"));
  note(both, "home.ics", home, calendar("Home"));
  expect((await scan()).names).toEqual(["b/home.ics: unchanged", "b/work.ics: unchanged"]);

  write("b/home.ics", calendar("Home, and more"));
  expect((await scan()).names).toContain("b/home.ics: update");
  note(both, "home.ics", home, calendar("Home, and more"));
  expect((await scan()).names).toContain("b/home.ics: unchanged");

  // Updates from newer exports, beside which the old ones still lie.
  const club = addDatastore("club", { source_uri: write("c/club.ics", calendar("Club")) });
  for (const name of ["club (1)", "club (2)"]) {
    // Both notes go under the name club.ics, the second with the content of club (2). That is the
    // state which the source has now, so club (1) is left to choose.
    note(club, "club.ics", write(`c/${name}.ics`, calendar(name)), calendar(name));
  }
  // With the noted file gone, its copy in "a" no longer lies beside it and turns up as something
  // to choose.
  rmSync(old);
  expect((await scan()).names).toEqual([
    "a/work (1).ics: choose",
    "b/home.ics: unchanged",
    "c/club (1).ics: choose",
    "c/club (2).ics: unchanged",
    "c/club.ics: unchanged",
  ]);
  // An older state at the same place is none that the source has now.
  write("c/club (2).ics", calendar("club (1)"));
  // A content is reported once, so the same bytes must not remain at a second path when club (2)
  // is checked.
  rmSync(join(folder, "c/club (1).ics"));
  expect((await scan()).names).toContain("c/club (2).ics: update");
});

it("no longer takes for new what has come in since it was found", async () => {
  const { addDatastore, ask, scan, started, vault, write } = await startSourceDiscovery();
  const paths = ["home.ics", "work.ics"].map((name) => write(name, calendar(name)));
  const { scanId, ids: selections, names } = await scan();
  expect(names).toEqual(["home.ics: new", "work.ics: new"]);
  const [home, work] = paths as [string, string];
  // The source appears after the scan had called home.ics new. Applying has to look again, and so
  // skips it and dispatches work.ics alone.
  addDatastore("dropped", { source_uri: home });
  expect(await ask("APPLY_SELECTION", { scanId, selections })).toEqual({ dispatched: 1, skipped: 1 });
  expect(started).toMatchObject([{ source: { path: work } }]);

  // Sets both findings back to pending, as if none had been dispatched. By now each has a source,
  // so the report moves both from new to unchanged without another scan.
  vault.run("UPDATE discovery_finding SET apply_status = 'pending'");
  addDatastore("later", { source_uri: work });
  const report = await ask<DiscoveryReport>("GET_SCAN_REPORT", { scanId, group: "new" });
  expect(report).toMatchObject({ findings: [], counts: { new: 0, unchanged: 2 } });
});

it("knows what came along with a chosen folder, and what has changed there since", async () => {
  const { addDatastore, folder, scan, vault, write } = await startSourceDiscovery();
  // The address is that of a folder, so its files are known only by the names that the blocks
  // below bear.
  const source = { source_domain: "vcf-contacts", source_uri: join(folder, "cards") };
  const datastore = addDatastore("cards", source);
  // `sourceFile` may be one name or a list of names; each name in the list counts as imported.
  for (const sourceFile of ["Ann.vcf", ["Bob.vcf", "Club.vcf"]]) {
    addRow(vault, "block", {
      datastore,
      container: null,
      is_entry: 1,
      metadata: JSON.stringify({ sourceFile }),
    });
  }
  // The time of this event tells when the folder was last read, against which the file times are
  // held.
  const event_id = addRow(vault, "event", { ctime: Date.now() });
  addRow(vault, "event_import", { event_id, datastore_guid: "cards" });
  for (const name of ["Ann", "Bob", "Club", "New"]) {
    const path = write(`cards/${name}.vcf`, `BEGIN:VCARD\nFN:${name}\nEND:VCARD\n`);
    // In seconds, as `utimesSync` takes them. Club.vcf changed a minute after the import and is an
    // update; Ann and Bob are a minute older and unchanged. New.vcf is just as old, but no block
    // names it, so it is new.
    const time = Date.now() / 1000 + (name === "Club" ? 60 : -60);
    utimesSync(path, time, time);
  }
  write("a copy/Ann.vcf", "BEGIN:VCARD\nFN:Ann\nEND:VCARD\n");
  expect((await scan()).names).toEqual([
    "cards/Ann.vcf: unchanged",
    "cards/Bob.vcf: unchanged",
    "cards/Club.vcf: update",
    "cards/New.vcf: new",
  ]);
});

it("knows by its copies of what an earlier version has made a source", async () => {
  const { addDatastore, scan, write } = await startSourceDiscovery();
  addDatastore("both", { source_uri: "" });
  // The copy lies in a folder of its own, so that the scan does not come across it as a file of
  // the user.
  const path = join(tempFolder(), "home.ics");
  writeFileSync(path, calendar("Home"));
  const copy = { path, sizeBytes: calendar("Home").length };
  // Set on the prototype because the subsystem makes its store itself, which leaves no instance to
  // reach from here. It would outlast the test if it were not restored.
  const read = vi.spyOn(SourceDiscoveryStore.prototype, "readKeptFiles").mockResolvedValue([copy]);
  onTestFinished(() => read.mockRestore());
  write("home.ics", calendar("Home"));
  write("work.ics", calendar("Work"));
  expect((await scan()).names).toEqual(["home.ics: unchanged", "work.ics: new"]);
});

it("gives each new source a name of its own", async () => {
  const { addDatastore, ask, scan, started, write } = await startSourceDiscovery();
  // Differs from "work" only in case and still takes that name. The second import must also avoid
  // "work 2", which has been given out although no such source exists yet.
  addDatastore("Work");
  for (const name of ["a", "b"]) write(`${name}/work.ics`, calendar(name));
  const { scanId, ids: selections } = await scan();
  await ask("APPLY_SELECTION", { scanId, selections });
  expect(started.map(({ datastoreName }) => datastoreName)).toEqual(["work 2", "work 3"]);
});

it("says why an import did not come about, and has it tried again", async () => {
  const { ask, endImport, listApplied, refusals, scan, write } = await startSourceDiscovery();
  write("work.ics", calendar("Work"));
  const { scanId, ids: selections } = await scan();
  // Has the next start refused. The one after it goes through, which shows that a failed finding
  // may be dispatched again, unlike one already under way.
  refusals.push("Import queue full");
  expect(await ask("APPLY_SELECTION", { scanId, selections })).toEqual({
    dispatched: 0,
    skipped: 0,
    failed: 1,
  });
  expect(listApplied()).toEqual(["failed: Source discovery dispatch rejected: Import queue full"]);
  expect(await ask("APPLY_SELECTION", { scanId, selections })).toMatchObject({ dispatched: 1 });
  endImport(OPERATION_FAILED, { importId: "import-1", error: { message: "Import cancelled" } });
  await vi.waitFor(() => expect(listApplied()).toEqual(["failed: Import cancelled"]));
});

it("tells after a restart how imports have ended that were cut off", async () => {
  const { addDatastore, ask, listApplied, restart, scan, vault, write } = await startSourceDiscovery();
  write("home.ics", calendar("Home"));
  write("work.ics", calendar("Work"));
  const { scanId, ids: selections } = await scan();
  await ask("APPLY_SELECTION", { scanId, selections });
  // The vault as a sudden end would leave it: one import has its source, the other only a pending
  // one, and the scan still counts as running. The restart has to settle all three.
  addDatastore("import-1");
  addDatastore("import-2", { status: "pending" });
  vault.run("UPDATE discovery_scan SET status = 'scanning'");
  await restart();
  expect(await ask("GET_LATEST_SCAN")).toEqual({ scanId });
  expect(await ask("GET_SCAN_STATUS", { scanId })).toMatchObject({ status: "failed", foundCount: 2 });
  expect(listApplied()).toEqual(["done", "failed: interrupted"]);
});

it("keeps to what the user decides about a file", async () => {
  const { addDatastore, ask, scan, write } = await startSourceDiscovery();
  write("work.ics", calendar("Work"));
  const { scanId, ids } = await scan();
  const ofFinding = { findingId: ids[0] };
  addDatastore("old", { mtime: 1 });
  // Newer than "old", but being deleted, so it is not offered as a candidate.
  addDatastore("gone", { mtime: 2, status: "deleting" });
  expect(await ask<DatastoreCandidate[]>("LIST_DATASTORE_CANDIDATES", ofFinding)).toEqual([
    { guid: "old", name: "old", suggested: false },
  ]);
  await ask("SET_FINDING_TARGET", { ...ofFinding, target: { datastoreGuid: "old" } });
  await ask("SET_FINDING_IGNORED", { ...ofFinding, ignored: true });
  expect(await ask("GET_SCAN_REPORT", { scanId })).toMatchObject({
    findings: [],
    total: 0,
    counts: { ignored: 1 },
  });
  const ignored = await ask<DiscoveryReport>("GET_SCAN_REPORT", { scanId, group: "ignored" });
  expect(ignored).toMatchObject({ total: 1, findings: [{ target_datastore_name: "old", ignored: 1 }] });
  expect(await ask("APPLY_SELECTION", { scanId, selections: ids })).toEqual({ dispatched: 0, skipped: 1 });
  // The mark goes with the path and not with the finding, so a later scan leaves the file out as
  // well.
  expect((await scan()).names).toEqual([]);
});

it("stops when it is told to, and keeps what it has found", async () => {
  const { ask, eventBus, folder, scan } = await startSourceDiscovery();
  for (let index = 0; index < 300; index += 1) {
    writeFileSync(join(folder, `${index}.ics`), calendar(`${index}`));
  }
  // Asks to cancel at each finding. The scan may still add some before it stops, so the test
  // checks for fewer than 300 and not for an exact number.
  eventBus.subscribe("discovery:finding:added", ({ data }) => ask("CANCEL_SCAN", data as object));
  const { names, status } = await scan();
  expect(status.status).toBe("cancelled");
  expect(names.length).toBe(status.foundCount);
  expect(names.length).toBeLessThan(300);
});
