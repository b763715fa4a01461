/*
 * Runs findMissing on real files in a temporary folder and compares both counts, documents first.
 */
import { expect, it } from "vitest";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { START_OF_ATTACHMENT } from "../rendering/attach-files.ts";
import { findMissing } from "./find-missing.ts";

it("looks for each document and file where it should lie, whatever was told of them", () => {
  const folder = tempFolder();
  // Notes are read in pieces of 1 MiB.
  const beforeBorder = "x".repeat(2 ** 20 - START_OF_ATTACHMENT.length + 3);
  // The second mark in the note starts at 2 ** 20 - length + 3, so its last 3 characters fall into
  // the next piece. Without the kept end, only 1 of 2 would be counted.
  writeFiles(folder, {
    "Trips/Rome.md": "Trams",
    "resources/map.png": "pixels",
    "Note.enex": `${START_OF_ATTACHMENT}${beforeBorder.slice(START_OF_ATTACHMENT.length)}${START_OF_ATTACHMENT}`,
  });
  const find = (documents: (string | null)[], files: string[][], attached: [string | null, number][] = []) =>
    Object.values(
      findMissing(folder, {
        documents,
        files,
        attached: attached.map(([document, count]) => ({ document, count })),
      }),
    );
  expect(find(["Trips/Rome.md", "Trips/Rome.md"], [["resources/map.png"]], [["Note.enex", 2]])).toEqual([
    0, 0,
  ]);
  // A file counts as missing if one of its places is empty, or if it has none.
  expect(find(["Trips/Oslo.md", null], [["resources/map.png", "Trips/map.png"], []])).toEqual([2, 2]);
  // 3 - 2 found gives 1, and the note without a place adds its 2.
  expect(
    find(
      [],
      [],
      [
        ["Note.enex", 3],
        [null, 2],
      ],
    ),
  ).toEqual([0, 3]);
});
