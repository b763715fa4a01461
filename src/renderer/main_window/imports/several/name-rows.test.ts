/*
 * Checks that only as much of the folders is shown as tells equal names apart.
 */
import { expect, it } from "vitest";
import { nameRows } from "./name-rows.ts";

it("tells rows of one name apart by their folders", () => {
  const paths = [
    ["/mail/imap.example.org/Inbox"],
    ["/mail/imap.example.com/old/Inbox"],
    ["/club.zip"],
    ["/club.zip"],
    ["/notes/Plans"],
    ["/notes/2024/Plans"],
    ["/a.vcf", "/b.vcf"],
  ];
  const rows = paths.map((each) => ({ name: each[0]!.split("/").at(-1)!, paths: each }));
  // "/notes/Plans" has nothing beyond the shared "notes", so its last folder stands in. Equal
  // paths stay alike.
  expect(nameRows(rows)).toEqual([
    "Inbox (imap.example.org)",
    "Inbox (imap.example.com/old)",
    "club.zip",
    "club.zip",
    "Plans (notes)",
    "Plans (2024)",
    "2 files",
  ]);
});
