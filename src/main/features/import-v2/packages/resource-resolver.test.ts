/*
 * Runs the resolver against real datastore folders on disk, with a logger made of mocks and a
 * loader that is spied on but does its real work. The cases go from an intact index through a
 * stale one to none at all and a damaged one, and end with names that must be refused. Most check
 * the source of an answer as well as the event, since that shows which way of searching found the
 * file.
 */
import { utimesSync, writeFileSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { loadResourceOwners, ResourceResolver } from "./resource-resolver.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";
import { writeIndexFromEvents } from "./write-index-from-events.ts";

function openResolver() {
  const folder = datastoreFolder();
  const { datastoreDir } = folder;
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const loadOwners = vi.fn(loadResourceOwners);
  const resolver = new ResourceResolver(logger, loadOwners);
  const resolve = (filename: string) => resolver.resolve({ datastoreDir, datastoreGuid: "mail", filename });
  return { ...folder, loadOwners, logger, resolve, resolver };
}

it("finds files through the index, which many readers load once", async () => {
  const { commit, datastoreDir, loadOwners, pathOf, resolve, resolver } = openResolver();
  const texts = ["letter", "bill", "photo", "note", "song"];
  commit(1, { letter: "added", bill: "added", photo: "added" });
  commit(2, { letter: "unchanged", note: "added", song: "added" });
  await ensureResourceIndex({ datastoreDir });
  const answers = await Promise.all(texts.map((text) => resolve(hashNameOf(text))));
  const expected = texts.map((text, index) => {
    // Event 2 lists the letter as unchanged and so has taken it over, while bill and photo, at
    // positions 1 and 2, stay with event 1.
    const eventNumber = index === 1 || index === 2 ? 1 : 2;
    return { eventNumber, absolutePath: pathOf(eventNumber, text), source: "index" };
  });
  expect(answers).toEqual(expected);
  expect(loadOwners).toHaveBeenCalledOnce();
  expect(resolver.getDatastoresNeedingIndexRebuild()).toEqual([]);
});

it("finds a file that the index seeks in the wrong event, and remembers where until the index changes", async () => {
  const { commit, datastoreDir, indexPath, remove, resolve, resolver, store } = openResolver();
  commit(3, { letter: "added" });
  await ensureResourceIndex({ datastoreDir });
  // The index still says event 3, but the file now lies in event 5. The first search has to walk,
  // and the second finds the place that the walk noted.
  remove(3, "letter");
  store(5, "letter", "late");
  const letter = hashNameOf("letter");

  expect(await resolve(letter)).toMatchObject({ eventNumber: 5, source: "forward-walk" });
  expect(await resolve(letter)).toMatchObject({ eventNumber: 5, source: "index" });
  expect(await resolve(hashNameOf("late"))).toMatchObject({ eventNumber: 5, source: "forward-walk" });
  expect(resolver.getDatastoresNeedingIndexRebuild()).toEqual(["mail"]);
  resolver.clearIndexRebuildSignal("mail");
  expect(resolver.getDatastoresNeedingIndexRebuild()).toEqual([]);

  // Another modification time makes the resolver load the same stale index again. The noted place
  // goes with the old copy, so the letter has to be walked for once more.
  utimesSync(indexPath, 1, 1);
  expect(await resolve(letter)).toMatchObject({ source: "forward-walk" });
  await writeIndexFromEvents(datastoreDir);
  expect(await resolve(letter)).toMatchObject({ eventNumber: 5, source: "index" });
});

it("finds every file without an index, and with a damaged one", async () => {
  const { indexPath, logger, resolve, resolver, store, write } = openResolver();
  // Event 10 is stored before event 2, and 2 is still expected: events are walked in the order of
  // their numbers, not of their creation or as text, where 10 would stand before 2.
  store(10, "letter");
  store(2, "letter");
  const bare = hashNameOf("README", "");
  write(3, bare, "README");

  expect(await resolve(hashNameOf("letter"))).toMatchObject({ eventNumber: 2, source: "forward-walk" });
  expect(await resolve(bare)).toMatchObject({ eventNumber: 3 });
  expect(await resolve(hashNameOf("bill"))).toBeNull();
  expect(resolver.getDatastoresNeedingIndexRebuild()).toEqual([]);

  // Unlike a missing index, one that can't be parsed asks for a rebuild. The file is found by
  // walking either way.
  writeFileSync(indexPath, "{");
  expect(await resolve(hashNameOf("letter"))).toMatchObject({ eventNumber: 2 });
  expect(logger.warn.mock.calls).toEqual([
    ["[ResourceResolver] Resource index failed integrity check", { datastoreGuid: "mail", reason: "parse" }],
  ]);
  expect(resolver.getDatastoresNeedingIndexRebuild()).toEqual(["mail"]);
});

// The last name has 200 characters, so it also shows that the warning holds no more than the first
// 80.
it.each(["../../secret", `${"a".repeat(64)}.txt/../../x`, `${"a".repeat(64)}...`, "a".repeat(200)])(
  "refuses the name %s",
  async (filename) => {
    const { logger, resolve } = openResolver();
    expect(await resolve(filename)).toBeNull();
    expect(logger.warn).toHaveBeenCalledExactlyOnceWith("[ResourceResolver] Rejected malformed filename", {
      datastoreGuid: "mail",
      filenamePreview: filename.slice(0, 80),
    });
  },
);
