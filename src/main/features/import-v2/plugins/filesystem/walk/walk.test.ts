/*
 * Runs the walk over real files in a temporary folder, made anew before each test, and checks the
 * entries it yields and the warnings it gives. Most tests drain the generator through `collect`;
 * those about a lost drive or a cancelled import step it by hand, because something has to happen
 * between two entries. Failures that are hard to bring about on a real disk come from spies on
 * `fs`, which need `useMocks` after they are set.
 */
import { hash } from "node:crypto";
import fs, { mkdirSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { CancellationToken } from "../../../framework/cancellation-token.ts";
import { writeFiles } from "../../../framework/testing/write-files.ts";
import { isVolumeMounted } from "./is-volume-mounted.ts";
import { type WalkOptions, type WalkWarning, walk } from "./walk.ts";
import type { WalkedEntry } from "./walked-entry.ts";

let root: string;
beforeEach(() => {
  root = tempFolder();
});

/**
 * Paths are sorted because the system decides in which order a folder lists its names. `options`
 * come last, so a test that passes its own `onWarning` would leave `warnings` empty.
 */
async function collect(options: WalkOptions = {}, from = root) {
  const entries: WalkedEntry[] = [];
  const warnings: WalkWarning[] = [];
  for await (const entry of walk(from, { onWarning: (warning) => warnings.push(warning), ...options })) {
    entries.push(entry);
  }
  const find = (path: string) => entries.find(({ relativePath }) => relativePath === path);
  return { entries, warnings, find, paths: entries.map(({ relativePath }) => relativePath).sort() };
}

/**
 * Carries a `code` as errors of the system do, since the walk goes by it: "EACCES" costs one
 * entry, while others make it check the drive.
 */
function fail(code: string): never {
  throw Object.assign(new Error(code), { code });
}

/** Until the end of the test. */
function useMocks(): void {
  // The walk imports the functions of `fs` by name, and such bindings see a spy only after this
  // call, so the spies must be set before. The second call, after the restore, keeps them out of
  // later tests.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
}

it("gives each folder before what is in it, whatever its files are called", async () => {
  const names = [
    "写真/東京.jpg",
    "Ü ö/é.txt",
    "a%20b.TXT",
    "tab\tnew\nline",
    "back\\slash.md",
    "no dot",
    "end.",
  ];
  writeFiles(root, Object.fromEntries(names.map((name) => [name, "x"])));
  mkdirSync(join(root, "empty"));
  const { entries, find, paths } = await collect();
  expect(paths).toEqual(["", "empty", "写真", "Ü ö", ...names].sort());
  const seen = new Set<string>();
  for (const { relativePath, depth } of entries) {
    // Cuts off the last segment, so "写真/東京.jpg" needs "写真" to have come before. At depth 1 the
    // parent is the root, whose path is empty.
    if (depth > 1) expect(seen).toContain(relativePath.replace(/\/[^/]*$/, ""));
    seen.add(relativePath);
  }
  expect(find("")).toMatchObject({ kind: "folder", depth: 0, absolutePath: root });
  expect(find("a%20b.TXT")).toMatchObject({ kind: "file", depth: 1, extension: "txt", stat: { size: 1 } });
  expect(find("end.")).toMatchObject({ extension: "" });
});

it("follows no link, and so survives circles", async () => {
  writeFiles(root, { "inside/a.txt": "", "../outside.txt": "" });
  // Leads from "inside" back to the root, so a walk that followed it would never end.
  symlinkSync("..", join(root, "inside/circle"));
  symlinkSync(join(root, "nowhere"), join(root, "dangling"));
  const { find, paths } = await collect();
  expect(paths).toEqual(["", "dangling", "inside", "inside/a.txt", "inside/circle"]);
  expect(find("inside/circle")).toMatchObject({ kind: "symlink", targetPath: ".." });

  const link = join(tempFolder(), "link");
  symlinkSync(root, link);
  expect((await collect({}, link)).entries).toMatchObject([{ kind: "symlink", targetPath: root }]);
  expect((await collect({ followRootLink: true }, link)).paths).toEqual(paths);

  // The path of the link doesn't show that it leads to ".ssh". The walk has to resolve it to close
  // what is inside, and only the root remains.
  writeFiles(root, { ".ssh/id": "" });
  const toKeys = join(tempFolder(), "link");
  symlinkSync(join(root, ".ssh"), toKeys);
  expect((await collect({ followRootLink: true }, toKeys)).paths).toEqual([""]);
});

it("says what it leaves out and why", async () => {
  writeFiles(root, {
    "node_modules/a/index.js": "",
    "src/.git/config": "",
    ".ssh/id": "",
    ".profile": "",
    "bin/tool": "",
    "drafts/a.txt": "",
    "deep/drafts/b.txt": "",
    "deep/er/c.txt": "",
    "old.bak": "",
    "~$lease.docx": "",
    ".away.txt.icloud": "",
    ".away.bak.icloud": "",
    "vault/vault-metadata.json": "{}",
    "vault/datastores/package": "",
    "vault/letter.txt": "",
  });
  const { paths, warnings } = await collect({ userExcludes: ["drafts/**", "*.bak"], maxDepth: 2 });
  expect(paths).toEqual(["", "bin", "bin/tool", "deep", "deep/er", "src", "vault", "vault/letter.txt"]);
  expect(
    warnings
      .map(({ relativePath, reason, pattern, standsFor }) =>
        [relativePath, reason, pattern ?? standsFor].join(" ").trim(),
      )
      .sort(),
  ).toEqual([
    ".away.bak.icloud user-rule *.bak",
    ".away.txt.icloud dotfile away.txt",
    ".profile dotfile",
    ".ssh mandatory-blacklist",
    "deep/drafts user-rule drafts/**",
    "deep/er/c.txt max-depth-exceeded",
    "drafts user-rule drafts/**",
    "node_modules noise node_modules",
    "old.bak user-rule *.bak",
    "src/.git noise .git",
    "vault/datastores mandatory-blacklist",
    "vault/vault-metadata.json mandatory-blacklist",
    "~$lease.docx noise ~$*",
  ]);
  expect((await collect({ includeHidden: true })).paths).toContain(".profile");
});

it("takes a package of macOS as one file, unless asked for what is in it", async () => {
  writeFiles(root, { "Talk.key/Index.zip": "" });
  expect((await collect()).find("Talk.key")).toMatchObject({ kind: "file", stat: { isPackageBundle: true } });
  expect((await collect({ treatPackageBundlesAsFolders: true })).paths).toContain("Talk.key/Index.zip");
});

it("hashes files up to a limit, and reads the beginning of those that another importer may know", async () => {
  // The limit of 3 includes "a.txt" with its 3 bytes and leaves out "b.txt" with 4. "c.ics" is
  // over it too, yet its head is read, as that doesn't depend on the hash.
  writeFiles(root, { "a.txt": "abc", "b.txt": "abcd", "c.ics": "BEGIN:VCALENDAR" });
  writeFiles(root, { large: "" });
  // Grows the file with zeros to more than 1 MiB, so that it is hashed as a stream and not in one
  // call.
  truncateSync(join(root, "large"), 3_000_000);
  const { find } = await collect({ hashSizeThresholdBytes: 3 });
  expect(find("a.txt")!.stat.hash).toBe("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  expect(find("b.txt")!.stat.hash).toBeUndefined();
  expect(Buffer.from(find("c.ics")!.headBytes!).toString()).toBe("BEGIN:VCALENDAR");
  expect((await collect()).find("large")!.stat.hash).toBe(hash("sha256", Buffer.alloc(3_000_000)));
});

it("reads the files of agents where Windows keeps settings, and nothing else there", async () => {
  const settings = "AppData/Roaming/Kestrune/config";
  writeFiles(root, { [`${settings}/agent-workspaces/1/plan.md`]: "", [`${settings}/key/a.txt`]: "" });
  expect((await collect({}, join(root, settings, "agent-workspaces/1"))).paths).toEqual(["", "plan.md"]);
  expect((await collect({}, join(root, settings, "key"))).paths).toEqual([""]);
  // From further up, the walk stops at "AppData/Roaming", so not even the agent's files are found.
  expect((await collect()).paths).toEqual(["", "AppData"]);
});

it("loses only what vanishes or can't be read", async () => {
  writeFiles(root, { "closed/a.txt": "", "gone/b.txt": "", "secret.txt": "x", "z.txt": "x" });
  // Taken before the spies are set, so that the mocks can pass other paths on without calling
  // themselves.
  const { readdirSync, openSync } = fs;
  vi.spyOn(fs, "readdirSync").mockImplementation(((path: string) => {
    if (path.endsWith("closed")) fail("EACCES");
    // Removes the folder after it was yielded but before it is listed, so the real call fails with
    // "ENOENT". The root is still there, so the walk goes on.
    if (path.endsWith("gone")) rmSync(path, { recursive: true });
    return readdirSync(path);
  }) as never);
  vi.spyOn(fs, "openSync").mockImplementation(((path: string, flags: number) =>
    path.endsWith("secret.txt") ? fail("EACCES") : openSync(path, flags)) as never);
  useMocks();
  const { find, paths, warnings } = await collect();
  expect(paths).toEqual(["", "closed", "gone", "secret.txt", "z.txt"]);
  expect(find("secret.txt")).toMatchObject({ kind: "unreadable", stat: { size: 1 } });
  expect(warnings.map(({ reason }) => reason).sort()).toEqual(["eacces", "eacces", "enoent"]);
});

// Other systems refuse such names.
it.runIf(process.platform === "linux")("lists files under whose names nothing can be found", async () => {
  // The byte 0xFF is no valid UTF-8, so the name is read with U+FFFD in its place, and looking
  // that up finds nothing.
  writeFileSync(Buffer.concat([Buffer.from(`${root}/old`), Buffer.from([0xff])]), "x");
  expect((await collect()).find("old\uFFFD")).toMatchObject({ kind: "unreadable", stat: { size: null } });
});

it.each([
  ["is gone, which is not the same as being empty", () => rmSync(root, { recursive: true })],
  [
    "was pulled out while it was read",
    () => {
      // The look at the root fails as well, which is how the walk tells a lost drive from one bad
      // file.
      vi.spyOn(fs, "lstatSync").mockImplementation(() => fail("EIO"));
      useMocks();
    },
  ],
])("fails when the drive %s", async (_, pullOut) => {
  writeFiles(root, { "a.txt": "", "b.txt": "" });
  const entries = walk(root);
  // The first step yields the root, the second lists it and yields one file. The other name is
  // already known by then, so the third step looks for something that is gone.
  await entries.next();
  await entries.next();
  pullOut();
  await expect(entries.next()).rejects.toThrow("no longer connected");
});

it("asks macOS whether the drive of a path is there", () => {
  expect(isVolumeMounted(root, "darwin")).toBe(true);
  // `df` ends with an error for a path that doesn't exist, which counts as not mounted.
  expect(isVolumeMounted(join(root, "gone"), "darwin")).toBe(false);
});

it("ends as soon as the import is cancelled", async () => {
  writeFiles(root, { "a.txt": "" });
  const cancellationToken = new CancellationToken();
  const entries = walk(root, { cancellationToken });
  // Yields the root. The token is asked again before "a.txt" is examined.
  await entries.next();
  cancellationToken.cancel();
  await expect(entries.next()).rejects.toThrow("cancelled");
});
