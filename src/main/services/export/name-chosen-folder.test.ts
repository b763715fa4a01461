import { expect, it } from "vitest";
import { nameChosenFolder } from "./name-chosen-folder.ts";

const READ_ONLY = "EROFS: read-only file system";
const GONE = "ENOENT: no such file or directory";

it.each([
  [`Failed: ${READ_ONLY}, mkdir '/usb/.x/Notes (incomplete)'`, `Failed: ${READ_ONLY}, open '/usb'`],
  [`${READ_ONLY}, copyfile '/tmp/a.html' -> '/usb/.x/Ann's/a.html'`, `${READ_ONLY}, open '/usb'`],
  [`${GONE}, copyfile '/vault/a.png' -> '/usb/.x/a.png'`, `${GONE}, copyfile '/vault/a.png' -> '/usb/a.png'`],
  [`${READ_ONLY}, open '/usb/vault/a.png'`, `${READ_ONLY}, open '/usb/vault/a.png'`],
  ["The folder “/usb/.x” is not there.", "The folder “/usb” is not there."],
])("tells “%s” as “%s”", (message, told) => {
  expect(nameChosenFolder(message, "/usb", "/usb/.x")).toBe(told);
});
