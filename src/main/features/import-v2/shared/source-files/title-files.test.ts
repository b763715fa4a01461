/*
 * Runs titleFiles on chosen files with and without an earlier entry, to see when a folder is added
 * and when an old title stays or is dropped. The keys of each row are paths, from which the file
 * names are taken. The toTitle passed in returns its argument, so the expected titles show file
 * names as they are.
 */
import { basename } from "node:path";
import { expect, it } from "vitest";
import { titleFiles } from "./title-files.ts";

const MARKED = "bill-1a2b3c4d.pdf";
const at = (path: string, title: string, name = "bill.pdf") => ({ name, path, title });

it.each([
  ["its name alone", { "/May/bill.pdf": undefined }, ["bill.pdf"]],
  [
    "its folder, too",
    { "/May/bill.pdf": undefined, "/June/bill.pdf": undefined },
    ["bill.pdf (May)", "bill.pdf (June)"],
  ],
  [
    "two folders",
    { "/1/May/bill.pdf": undefined, "/2/May/bill.pdf": undefined },
    ["bill.pdf (1/May)", "bill.pdf (2/May)"],
  ],
  ["no mark of the archive", { "/May/bill.pdf": at("/May/bill.pdf", MARKED, MARKED) }, ["bill.pdf"]],
  ["no mark of its copy", { [`/data/${MARKED}`]: at("/May/bill.pdf", MARKED, MARKED) }, ["bill.pdf"]],
  ["the folder that it had", { "/new/bill.pdf": at("/May/bill.pdf", "bill.pdf (May)") }, ["bill.pdf (May)"]],
  ["no hash", { "/May/plan.md": at("/May/plan.md", "plan.md (572532)", "plan.md") }, ["plan.md"]],
  [
    "a folder that looks like one",
    { "/202405/bill.pdf": at("/202405/bill.pdf", "bill.pdf (202405)") },
    ["bill.pdf (202405)"],
  ],
  ["no browser's number", { "/May/bill (1).pdf": at("/May/bill.pdf", "bill.pdf") }, ["bill.pdf"]],
  ["its new name", { "/May/Rent.pdf": at("/May/bill.pdf", "bill.pdf (May)") }, ["Rent.pdf"]],
])("gives a document %s", (_, chosen, titles) => {
  const files = Object.entries(chosen).map(([path, earlier]) => ({
    fileName: basename(path),
    path,
    earlier,
  }));
  // A file without an earlier entry adds nothing here, as flatMap drops the empty array. Each
  // entry thus belongs to a chosen file, and no other one competes for a title.
  const earlier = files.flatMap((file) => file.earlier ?? []);
  expect(titleFiles(files, earlier, (name) => name)).toEqual(titles);
});

it("tells a new document from one of its name that was not chosen this time", () => {
  const file = { fileName: "bill.pdf", path: "/June/bill.pdf" };
  // Both are called bill.pdf, so the marks "June" and "May" count once each, and the nearest
  // folder is enough.
  const titles = titleFiles([file], [at("/May/bill.pdf", "bill.pdf")], (name) => name);
  expect(titles).toEqual(["bill.pdf (June)"]);
});
