/*
 * Runs the readers of this folder on small inputs and compares all that they give. JSONL lines and
 * bounded texts come from streams made in memory, cut at chosen byte counts, while the folder walk
 * and the search for an assistant's home work on temporary folders with real files and links.
 * `collect` drains a generator before anything is compared, so the callbacks of a walk have all
 * run by then.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Readable } from "node:stream";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { collect } from "../../../framework/testing/collect.ts";
import { createPluginContext } from "../../../framework/testing/run-plugin.ts";
import { CODEX_LOCAL_PROFILE } from "../local-ai-profile.ts";
import { parseFrontmatter } from "./parse-frontmatter.ts";
import { readBoundedTextFile } from "./read-bounded-text-file.ts";
import { resolveLocalAiManagedRoot } from "./resolve-managed-root.ts";
import { streamJsonlFile } from "./stream-jsonl-file.ts";
import { walkLocalAiFiles } from "./walk-local-ai-files.ts";

/** Files that arrive in pieces of so many bytes, whatever these cut in two. */
const inPieces = (text: string, size: number) => {
  // Cutting bytes and not characters matters: "é" takes two bytes and "😀" four, so pieces of 1 or
  // 3 bytes split them and the reader has to put them together again.
  const bytes = Buffer.from(text);
  const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, index) =>
    bytes.subarray(index * size, (index + 1) * size),
  );
  // The path and the options of the call are ignored, which is why the tests can pass "" as the
  // path.
  return { createReadStream: () => Readable.from(pieces) } as never;
};

/**
 * With its two quotes this is 20 characters, exactly the limit used below, though the value it
 * parses to has only 18.
 */
const LONG = `"${"x".repeat(18)}"`;

it.each([
  [
    "each kind of line end, and a last line without one",
    '1\r\n{"é":"😀"}\n\n  \n[2]',
    [
      [1, 1],
      [2, { é: "😀" }],
      [5, [2]],
    ],
  ],
  [
    "what follows a broken line",
    '{"a":\n2\n',
    [
      [1, "MALFORMED_JSONL"],
      [2, 2],
    ],
  ],
  [
    "a line of the greatest length",
    `${LONG}\r\n3`,
    [
      [1, LONG.slice(1, -1)],
      [2, 3],
    ],
  ],
  [
    "what follows a line that is too long",
    `${LONG}${LONG}${LONG}\n3`,
    [
      [1, "MALFORMED_JSONL"],
      [2, 3],
    ],
  ],
  [
    "what was written of an unfinished line",
    '1\n{"a": "b',
    [
      [1, 1],
      [2, "MALFORMED_JSONL"],
    ],
  ],
])("reads %s", async (_what, text, expected) => {
  // The size decides which way a long line takes. The one of 60 characters is given up in pieces
  // of 1 byte once 22 are held, and the rest is dropped up to the line end; in one piece of 1000
  // it is found too long only when complete. Either way it must give one diagnostic, and the next
  // line must keep its number.
  for (const size of [1, 3, 7, 1000]) {
    const options = { sourcePath: "log", maxLineChars: LONG.length };
    const items = await collect(streamJsonlFile(inPieces(text, size), "", options));
    expect(items.map((item) => [item.lineNumber, "code" in item ? item.code : item.value])).toEqual(expected);
  }
});

it("reads no more of a text than it should", async () => {
  const read = (text: string) => readBoundedTextFile({ fsApi: inPieces(text, 3) }, "", 6);
  // Six bytes fill the limit without passing it, so the text counts as whole; a seventh makes it
  // truncated.
  expect(await read("abcdef")).toEqual({ text: "abcdef", bytesRead: 6, truncated: false });
  expect(await read("abcdefg")).toEqual({ text: "abcdef", bytesRead: 6, truncated: true });
  // This text has seven bytes, as "é" takes two. The limit keeps just the first of them, which
  // decodes to the replacement character.
  expect(await read("abcdeé")).toEqual({ text: "abcde\uFFFD", bytesRead: 6, truncated: true });
});

// A list or broken YAML between the fences gives no frontmatter, yet the block is still cut from
// the markdown. Without a closing fence, or with a space before the first one, the text stays as
// it is.
it.each([
  ["---\na: 1\n---\n\n# B\n", { frontmatter: { a: 1 }, markdown: "# B" }],
  ["---\n- a\n---\nB", { frontmatter: null, markdown: "B" }],
  ["---\na: [\n---\nB", { frontmatter: null, markdown: "B" }],
  ["--- \nno end\n", { frontmatter: null, markdown: "--- \nno end\n" }],
  [" ---\na: 1\n---", { frontmatter: null, markdown: " ---\na: 1\n---" }],
])("finds in %j what a text says of itself", (text, expected) => {
  expect(parseFrontmatter(text)).toEqual(expected);
});

it("walks through a folder once and never out of it", async () => {
  const folder = tempFolder();
  const root = join(folder, "home");
  mkdirSync(join(root, "b/node_modules"), { recursive: true });
  mkdirSync(join(folder, "outside"));
  for (const path of ["home/b/2", "home/b/1", "home/a", "home/b/node_modules/x", "outside/secret"]) {
    writeFileSync(join(folder, path), "");
  }
  // Leads back to the root, which has been entered already, so the walk ends there and tells
  // nobody.
  symlinkSync(root, join(root, "b/loop"));
  symlinkSync(join(folder, "outside"), join(root, "c"));
  symlinkSync(join(folder, "outside/secret"), join(root, "d"));
  const { context } = await createPluginContext(root);
  const told: string[] = [];
  const files = await collect(
    walkLocalAiFiles(context, root, {
      onSymlinkOutOfRoot: (path) => told.push(`folder ${path}`),
      onPathOutOfRoot: (path) => told.push(`file ${path}`),
    }),
  );
  // "b/2" was written before "b/1", so this order comes from the walk's sorting.
  expect(files.map(({ relativePath }) => relativePath)).toEqual(["a", "b/1", "b/2"]);
  expect(told).toEqual(["folder c", "file d"]);
});

it("tells of a folder that it may not read, and goes on", async () => {
  const root = tempFolder();
  mkdirSync(join(root, "a"));
  writeFileSync(join(root, "b"), "");
  const { context, warnings } = await createPluginContext(root);
  // Taken before it is replaced, as the replacement still needs it for the root itself.
  const { readdir } = context.fsApi;
  context.fsApi.readdir = async (path) => {
    if (path.endsWith("a")) throw Object.assign(new Error("Not allowed"), { code: "EACCES" });
    return readdir.call(context.fsApi, path);
  };
  const unread: string[] = [];
  const options = { onDirectoryReadError: (path: string) => unread.push(path) };
  expect(await collect(walkLocalAiFiles(context, root, options))).toHaveLength(1);
  expect([unread, warnings[0]?.code]).toEqual([[join(root, "a")], "LOCAL_AI_DIRECTORY_READ_SKIPPED"]);
});

it("finds the home of an assistant below that of the person", async () => {
  const homeDirectory = tempFolder();
  const resolve = (path: string) => resolveLocalAiManagedRoot(CODEX_LOCAL_PROFILE, path, { homeDirectory });
  // Asked before the folder is made, so the same path is first missing and then found.
  expect(await resolve("~/.codex")).toEqual({
    ok: false,
    status: "missing",
    appHomePath: join(homeDirectory, ".codex"),
  });
  mkdirSync(join(homeDirectory, ".codex"));
  writeFileSync(join(homeDirectory, "file"), "");
  expect(await resolve("~/.codex")).toMatchObject({ ok: true, root: { realpathResolved: true } });
  expect(await resolve("~/file")).toMatchObject({ ok: false, status: "not-directory" });
});
