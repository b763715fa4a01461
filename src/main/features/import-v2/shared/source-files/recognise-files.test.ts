/*
 * Tries the steps of recogniseFiles one at a time, matching a single chosen file against two noted
 * ones. Its place, its content and the name of a vanished file each win it the earlier name;
 * failing these, it gets a free one.
 */
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { recogniseFiles } from "./recognise-files.ts";

const MARKED = expect.stringMatching(/^Notes-[0-9a-f]{8}\.enex$/);

it.each([
  { what: "at the same place", chosen: "a/Notes.enex", checksum: "new", name: "Notes.enex" },
  { what: "with the same content", chosen: "b/Copy.enex", checksum: "old", name: "Notes.enex" },
  { what: "called like one that is still there", chosen: "b/Notes.enex", checksum: "new", name: MARKED },
  { what: "called like one that is gone", chosen: "b/Trips (1).enex", checksum: "new", name: "Trips.enex" },
  { what: "that is another one", chosen: "b/New.enex", checksum: "new", name: "New.enex" },
])("names a chosen file $what", ({ chosen, checksum, name }) => {
  const folder = tempFolder();
  // Only Notes.enex exists. Trips.enex counts as gone because its folder is there without it;
  // isGone would return false if the folder were missing, too.
  writeFiles(folder, { "a/Notes.enex": "" });
  const noted = ["Notes.enex", "Trips.enex"].map((each) => ({
    name: each,
    path: `${folder}/a/${each}`,
    checksum: each === "Notes.enex" ? "old" : "older",
  }));
  const file = { name: chosen.slice(2), path: `${folder}/${chosen}`, checksum };
  expect([...recogniseFiles([file], noted).values()]).toEqual([name]);
});
