/*
 * Checks how raw failure messages become words for people, through explainProblem, explainBriefly
 * and inPlainWords. The first table compares bare reasons, the second whole sentences with path
 * and remedy, and the last case a message that passes through untouched. Since patterns are tried
 * in order, a new or moved one can change the answer for messages listed here.
 */
import { expect, it } from "vitest";
import { RequestError } from "../bridge/request-error.ts";
import { inPlainWords } from "./explain-file-trouble.ts";
import { explainBriefly, explainProblem } from "./explain-problem.ts";

// A row holds the message, the error code if there is one, and the expected reason. “Rejected”
// tells nothing by itself, so its reason has to come from the code. The xAI row quotes “timed
// out”, which the pattern for timeouts would claim if such answers weren't let through earlier.
it.each([
  ['There is no handler for the channel "data-grid:query".', undefined, "A part of Kestrune is not running."],
  ["The file system has not been initialized yet", undefined, "A part of Kestrune is not running."],
  ["Validation failed", undefined, "Kestrune has made a mistake here."],
  ["Cannot read properties of undefined (reading 'id')", undefined, "Kestrune has made a mistake here."],
  ["Failed to save settings", undefined, "The reason stands in Kestrune’s log."],
  ["", undefined, "The reason stands in Kestrune’s log."],
  ["Rejected", "OPERATION_IN_PROGRESS", "An import or a deletion is still working on it."],
  ["ENOSPC: no space left on device, write", undefined, "The drive is full."],
  ["/v/a.db: the disk is full (database or disk is full)", undefined, "The drive is full."],
  ["EACCES: permission denied, open '/a'", undefined, "Kestrune is not allowed to open “/a”."],
  ["EACCES: denied, open '/Ann's drive/a'", undefined, "Kestrune is not allowed to open “/Ann's drive/a”."],
  ["ENOENT: no such file or directory, open '/a'", undefined, "“/a” is not there any more."],
  [
    "/v/a.db: the file is damaged (database disk image is malformed)",
    undefined,
    "A file of Kestrune’s is damaged.",
  ],
  ["Vault not found: vault-1", undefined, "This vault is not there any more."],
  ["Network error: fetch failed", undefined, "The server could not be reached."],
  ["net::ERR_INTERNET_DISCONNECTED", undefined, "The server could not be reached."],
  [
    "LOCAL_UTILITY_INPUT_TOO_LARGE: 4120 tokens don't fit a context of 4096",
    undefined,
    "It is too long for the small model on this computer.",
  ],
  ["The application is closing.", undefined, "Kestrune is closing."],
  [
    "xAI reported: “The request timed out”. Try again, or choose another model.",
    undefined,
    "xAI reported: “The request timed out”. Try again, or choose another model.",
  ],
  ["OS-backed encryption is not available on this system", undefined, "The keyring is locked."],
  ["xdg-open ended with 3.", undefined, "Your system found no program for it."],
  ["Command failed: xdg-open /a.txt\nno method", undefined, "Your system found no program for it."],
])("“%s” (%s) is told as “%s”", (message, code, reason) => {
  // Compares the reason alone, so a remedy can be reworded without touching this table.
  expect(explainProblem(new RequestError("some:channel", message, code)).reason).toBe(reason);
});

// Words before the system's code are kept, as in “Failed to create vault: ”. A failed rename names
// its target, “/b”, since that is what exists already. A path below datastores is cut back to the
// folder that holds it, here “/usb”, and the probe's own path wins over the underlying “/usb/a”.
it.each([
  [
    "Failed to create vault: EPERM: operation not permitted, mkdir '/vaults/mine'",
    "Failed to create vault: Kestrune is not allowed to create “/vaults/mine”. Allow it to write to the folder around it, or choose another place.",
  ],
  [
    "EEXIST: file already exists, rename '/a' -> '/b'",
    "“/b” exists already. Move or rename it, or choose another name.",
  ],
  [
    "EINVAL: invalid argument, read",
    "Kestrune could not use the file or folder. Try again. If that doesn’t help, its log says more.",
  ],
  ["Import source not found: /a", "“/a” is not there any more. It may have been moved or deleted."],
  [
    "EROFS: read-only file system, open '/usb/datastores/0b7e4c1a-3f55-4d0e-9a50-6f1f0c7b2d11/.import-writer.lock.tmp.1.a'",
    "Kestrune can’t read and write in “/usb”, where this vault keeps its files. Allow it to, or move the vault to another folder.",
  ],
  [
    "Preflight permission probe failed at \"/usb\": cannot write to it. (underlying: EACCES: permission denied, open '/usb/a')",
    "Kestrune is not allowed to open “/usb”. Allow it to read and write there, or choose another place.",
  ],
  ["The export holds no mail.", "The export holds no mail."],
])("what the system says of files in “%s” is put into plain words", (message, told) => {
  expect(inPlainWords(message)).toBe(told);
});

// No pattern fits this message, so it becomes the reason itself, and as it has no remedy, nothing
// is appended.
it("leaves a message that helps as it is", () => {
  const helpful = "Files larger than 2.7 GB can't be imported: film.zip";
  expect(explainBriefly(new RequestError("import", helpful))).toBe(helpful);
});
