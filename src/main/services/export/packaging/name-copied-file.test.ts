/*
 * Checks the names of copies against known names, stored names and a MIME type.
 */
import { expect, it } from "vitest";
import { nameCopiedFile } from "./name-copied-file.ts";

// In the last row, 118 two-byte letters and `.pdf` make 240 bytes; another letter would make 242.
it.each([
  ["Photo of Ada", "3f2a.jpg", "Photo of Ada.jpg"],
  ["Invoice 5/2024.PDF.", "3f2a.pdf", "Invoice 5-2024.PDF"],
  ["Report v1.2", "3f2a.pdf", "Report v1.2.pdf"],
  ["scan.jpeg", "3f2a.jpg", "scan.jpeg"],
  ["Makefile", "3f2a.bin", "Makefile"],
  ["Sea", "3f2a.bin", "Sea.png", "image/png"],
  ["..", "3f2a.pdf", ""],
  [`${"я".repeat(200)}.pdf`, "3f2a.pdf", `${"я".repeat(118)}.pdf`],
])("calls the copy of %j, stored as %s, %j", (name, source, expected, mimeType?: string) => {
  expect(nameCopiedFile(name, source, mimeType)).toBe(expected);
});
