/*
 * Runs the package manager against real temporary folders and checks what lies on disk afterwards.
 * The first suite covers how an event gets its number from the staged and committed folders and
 * the recorded number. The second follows a package from staging to its commit, by a plain rename,
 * by a merge into a folder that exists already, and by a merge that fails and is then rolled back.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { EventPackageManager } from "./event-package-manager.ts";

const MAIL = { datastoreGuid: "mail", datasourceName: "mbox", importType: "import" };

/**
 * Gives each test a vault of its own. The events folder is only a path here: nothing creates it
 * until a test or a commit does.
 */
function vault() {
  const manager = new EventPackageManager(tempFolder());
  const eventsDir = join(manager.vaultPath, "datastores", "mail", "events");
  // Makes the parent folders first, so a test can plant a file deep in a folder that doesn't exist
  // yet.
  const write = (path: string, text: string) => {
    mkdirSync(join(path, ".."), { recursive: true });
    writeFileSync(path, text);
  };
  return { manager, eventsDir, write };
}

describe("the number of an event", () => {
  // The highest leading number of any name counts, plus 1. In the second case "notes.txt" has no
  // leading digits and counts as 0, so 1, 6 and the staged 7 give 8. "5.merge-tmp" counts as 5. In
  // the last case the folders alone would give 3, but the recorded 5 gives 6, and the larger wins.
  it.each([
    ["is 1 in a new datastore", [], [], undefined, 1],
    ["passes over a package that is still staged", ["1", "6", "notes.txt"], ["7"], undefined, 8],
    ["passes over an interrupted merge", ["4", "5.merge-tmp"], [], undefined, 6],
    ["passes over a lost package that the vault remembers", ["2"], [], 5, 6],
  ])("%s", async (_, committed, staged, lastRecordedSequence, expected) => {
    const { manager, eventsDir } = vault();
    for (const name of committed) mkdirSync(join(eventsDir, name), { recursive: true });
    for (const name of staged) mkdirSync(join(manager.stagingRoot, "mail", name), { recursive: true });
    const { metadata } = await manager.createEventPackage("import-1", {
      ...MAIL,
      ...(lastRecordedSequence && { lastRecordedSequence }),
    });
    expect(metadata.sequence).toBe(expected);
    // Plain arithmetic, not a lookup: after the lost package 5, event 6 still names 5 as its
    // predecessor.
    expect(metadata.previousSequence).toBe(expected === 1 ? undefined : expected - 1);
  });
});

describe("a staged package", () => {
  it("is seen by nobody before its commit, which tells what it holds", async () => {
    const { manager, eventsDir } = vault();
    const event = await manager.createEventPackage("import-1", MAIL);
    expect(existsSync(eventsDir)).toBe(false);
    expect(await manager.readMetadata(event.basePath)).toEqual(event.metadata);

    const statistics = emptyImportStatistics();
    const diffStats = { totalBlocks: 3, added: 2, modified: 0, deleted: 0, unchanged: 1 };
    await manager.commitEventPackage(event, { statistics, diffStats, resourceFilenames: ["a.png"] });
    const metadata = await manager.readMetadata(join(eventsDir, "1"));
    // The duration can be compared exactly because the commit takes it from the same moment as
    // `completedAt`. `resourcesProcessed` is the number of attachment names given, here 1.
    expect(metadata).toEqual({
      ...event.metadata,
      status: "complete",
      completedAt: expect.any(String),
      durationMs: Date.parse(metadata.completedAt!) - Date.parse(metadata.startedAt),
      stats: { ...diffStats, resourcesProcessed: 1 },
      files: { blocks: "blocks.csv", diff: "blocks_diff.csv", resources: ["a.png"] },
      statistics,
    });
    // The datastore's own staging folder goes too, since this was its last package.
    expect(readdirSync(manager.stagingRoot)).toEqual([]);
  });

  it("joins the attachments that are there already, and replaces none", async () => {
    const { manager, eventsDir, write } = vault();
    const event = await manager.createEventPackage("import-1", MAIL);
    // Gets number 2, as 1 is still staged, and keeps the datastore's staging folder filled during
    // the commit of 1.
    await manager.createEventPackage("import-2", MAIL);
    // This makes the target folder exist before the commit, which turns the rename into a merge.
    write(join(eventsDir, "1/resources/a.png"), "stored");
    write(join(event.resourcesDir, "a.png"), "staged");
    write(join(event.dataDir, "mail/inbox.mbox"), "From");
    await manager.commitEventPackage(event, emptyImportStatistics());

    const folder = join(eventsDir, "1");
    expect(readFileSync(join(folder, "resources/a.png"), "utf8")).toBe("stored");
    expect(readFileSync(join(folder, "data/mail/inbox.mbox"), "utf8")).toBe("From");
    // Bare statistics carry no attachment names, so the list is empty although a file was staged.
    expect((await manager.readMetadata(folder)).files).toEqual({
      blocks: "blocks.csv",
      diff: "blocks_diff.csv",
      resources: [],
    });
    // No "1.merge-tmp" may remain, as the folder gets its name back at the end of the merge.
    expect(readdirSync(eventsDir)).toEqual(["1"]);
    expect(readdirSync(join(manager.stagingRoot, "mail"))).toEqual(["2"]);
  });

  it("leaves nothing but the attachments behind when it can't join them", async () => {
    const { manager, eventsDir, write } = vault();
    const event = await manager.createEventPackage("import-1", MAIL);
    // A file and a folder of the same name can't be joined: making the folder "a" fails on the
    // stored file.
    write(join(eventsDir, "1/resources/a"), "stored");
    write(join(event.resourcesDir, "a/b"), "a folder of this name");
    await expect(manager.commitEventPackage(event, emptyImportStatistics())).rejects.toThrow(
      /EEXIST|ENOTDIR/,
    );
    expect(readdirSync(eventsDir)).toEqual(["1"]);
    expect(readdirSync(join(eventsDir, "1"), { recursive: true })).toEqual(["resources", "resources/a"]);
    // Works after the failed commit because the staged folder is removed only once a merge has
    // succeeded.
    await manager.rollbackEventPackage(event, "no room");
    expect(readdirSync(manager.stagingRoot)).toEqual([]);
  });
});
