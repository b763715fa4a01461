import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import type { FileSystemUIEntry } from "../../../../shared/channels/filesystem.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { appContext, userContext } from "../../database/testing/test-contexts.ts";
import { tempFileSystem } from "../../filesystem/api/testing/temp-file-system.ts";
import { DatastoreFileBrowser } from "./datastore-file-browser.ts";
import { getMimeType } from "./get-mime-type.ts";
import { buildPathAncestry, generatePathId } from "./path-ids.ts";

const VAULT = "vault-1a";
const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

/**
 * Paths are given from the datastores folder on; the vault and that folder are put before each of
 * them.
 */
function openBrowser(files: Readonly<Record<string, string>>) {
  const { folder, infrastructure } = tempFileSystem(
    Object.fromEntries(Object.entries(files).map(([path, text]) => [`${VAULT}/datastores/${path}`, text])),
  );
  // Throws for other types, which lets the tests see how a failing context reaches the reply.
  const context = async (type: unknown): Promise<ExecutionContext> => {
    if (type === "user") return userContext(VAULT);
    if (type === "app") return appContext();
    throw new Error(`Unknown context type: ${type}`);
  };
  const browser = new DatastoreFileBrowser(context, () => infrastructure, logger);
  // The real folder on disk, for tests that add folders later or compare physical paths.
  return { browser, dataFolder: join(folder, VAULT, "datastores") };
}

/**
 * Compares just the named fields of the data, so a case lists what matters to it.
 */
const success = (data: object) => ({ success: true, data: expect.objectContaining(data) });

describe("DatastoreFileBrowser", () => {
  it("lists the tree of all datastores, or of one", async () => {
    const { browser } = openBrowser({ "g/events/1/blocks.csv": "a,b" });
    const list = async (rootPath?: string) => {
      const answer: unknown = await browser.listDirectoryTree({ vaultId: VAULT, rootPath });
      return (answer as { data: { items: FileSystemUIEntry[]; rootPath: string } }).data;
    };
    // Puts the reported root before the paths, so that one comparison covers both.
    const listPaths = async (root?: string) => {
      const { rootPath, items } = await list(root);
      return [rootPath, ...items.map(({ path }) => path)];
    };
    expect(await listPaths()).toEqual(["/", "g", "g/events", "g/events/1", "g/events/1/blocks.csv"]);
    // With a root, paths start inside the datastore, so "g" is gone from them. The deeper root
    // "g/events" below still gives paths that begin with "events".
    expect(await listPaths("g")).toEqual(["g", "events", "events/1", "events/1/blocks.csv"]);
    expect(await listPaths("g/events")).toEqual(["g/events", "events/1", "events/1/blocks.csv"]);

    // The fourth item, after its three folders. Those three also make up its ancestry, outermost
    // first, and its depth of 3.
    expect((await list()).items[3]).toEqual({
      id: generatePathId(["g", "events", "1", "blocks.csv"]),
      name: "blocks.csv",
      path: "g/events/1/blocks.csv",
      pathAncestry: [["g"], ["g", "events"], ["g", "events", "1"]].map(generatePathId),
      isDirectory: false,
      size: 3,
      mtime: expect.any(Number),
      extension: ".csv",
      mimeType: undefined,
      depth: 3,
    });
    // Something at the top has no folders above it.
    expect(buildPathAncestry(["g"])).toEqual([]);
    // A fixed value, so that a change in how ids are made does not pass unnoticed.
    expect(generatePathId(["a", "b"])).toBe("a7e86136543b");
  });

  it("has nothing to list in a new vault, and refuses what is no folder of a datastore", async () => {
    // Without files there is no datastores folder either, which counts as empty when no root is
    // asked for.
    const { browser } = openBrowser({});
    expect(await browser.listDirectoryTree({ vaultId: VAULT })).toEqual(
      success({ items: [], totalCount: 0, rootPath: "/" }),
    );
    // In turn: no request at all, a vault id of the wrong type, one that leads elsewhere, a root
    // that is missing, a root that climbs out, and a context that cannot be had. A missing root is
    // an error, unlike the missing datastores folder above.
    for (const request of [
      null,
      { vaultId: 5 },
      { vaultId: "../other" },
      { vaultId: VAULT, rootPath: "gone" },
      { vaultId: VAULT, rootPath: "../../other" },
      { vaultId: VAULT, contextType: "agent" },
    ]) {
      expect(await browser.listDirectoryTree(request)).toMatchObject({ success: false, code: "UNKNOWN" });
    }
  });

  it("lists the stored files of the latest event under their first names", async () => {
    const manifest = { resources: { "1f.png": { originalName: "beach.png", mimeType: "image/x" } } };
    // Event 10 must win. Compared as text, 9 would come after it; 10a is not a number, and 11 is a
    // file, not a folder. The second datastore has a manifest that is not valid JSON.
    const { browser, dataFolder } = openBrowser({
      "g/events/9/resources/old.png": "",
      "g/events/10/resources/1f.png": "1234",
      "g/events/10/resources/2e.md": "",
      "g/events/10/resources/manifest.json": JSON.stringify(manifest),
      "g/events/10a/resources/x": "",
      "g/events/11": "",
      "broken/events/1/resources/a.pdf": "",
      "broken/events/1/resources/manifest.json": "{",
    });
    const list = (datastoreGuid: unknown) =>
      browser.listDatastoreResources({ vaultId: VAULT, datastoreGuid });
    // Resources form a flat list, so the id comes from the bare name and nothing lies above. The
    // size is that of "1234".
    const stored = { id: generatePathId(["1f.png"]), path: "1f.png", pathAncestry: [], depth: 0, size: 4 };
    // The first file takes its name and type from the manifest. The second is not mentioned there
    // and keeps the type found for the file itself; the manifest is not listed.
    const items = [
      expect.objectContaining({ ...stored, originalName: "beach.png", mimeType: "image/x" }),
      expect.objectContaining({ name: "2e.md", mimeType: "text/markdown" }),
    ];
    expect(await list("g")).toEqual(success({ items, totalCount: 2, rootPath: "events/10/resources/" }));
    // A damaged manifest costs the original names, not the listing.
    expect(await list("broken")).toEqual(success({ items: [expect.objectContaining({ name: "a.pdf" })] }));
    expect(await list("gone")).toEqual(success({ items: [], totalCount: 0, rootPath: "resources/" }));
    // A newer event without resources gives an empty list; the files of event 10 do not stand in
    // for it.
    mkdirSync(join(dataFolder, "g/events/12"));
    expect(await list("g")).toEqual(success({ items: [], rootPath: "events/12/resources/" }));
    expect(await list(["g"])).toMatchObject({ success: false });
  });

  it("tells an event's files and whether its tables are there", async () => {
    // The file in data makes that a folder, which the list of the event's files must leave out.
    const { browser } = openBrowser({ "g/events/1/blocks.csv": "a,b", "g/events/1/data/x": "" });
    const event = { vaultId: VAULT, datastoreGuid: "g", eventSequence: 1 };
    const file = { name: "blocks.csv", path: "events/1/blocks.csv", size: 3, mtime: expect.any(Number) };
    expect(await browser.listEventFiles(event)).toEqual(
      success({ files: [{ ...file, isDirectory: false }] }),
    );
    // An event that does not exist has no files, and that is no failure.
    expect(await browser.listEventFiles({ ...event, eventSequence: 2 })).toEqual(success({ files: [] }));
    expect(await browser.getCsvPreview({ ...event, csvType: "blocks" })).toEqual(
      success({ exists: true, name: "blocks.csv", size: 3 }),
    );
    expect(await browser.getCsvPreview({ ...event, csvType: "diff" })).toEqual(
      success({ exists: false, name: "blocks_diff.csv", size: 0 }),
    );
    // These two methods reply with the error as text and without a code. A sequence given as text
    // is refused before it can become part of a path.
    const refusal = { success: false, error: expect.stringContaining("Invalid request") };
    expect(await browser.listEventFiles({ ...event, eventSequence: "../2" })).toEqual(refusal);
    expect(await browser.getCsvPreview(undefined)).toEqual(refusal);
  });

  it("gives the address of a file, also by its place in a datastore of the active vault", async () => {
    const { browser, dataFolder } = openBrowser({ "g/photos/a.JPG": "12" });
    const virtualPath = `vault://${VAULT}/datastores/g/photos/a.JPG`;
    const physicalPath = join(dataFolder, "g/photos/a.JPG");
    const found = success({
      virtualPath,
      physicalPath,
      windowUrl: `kestrune://local/${physicalPath}`,
      name: "a.JPG",
      mimeType: "image/jpeg",
      parentDir: `vault://${VAULT}/datastores/g/photos`,
    });
    // What is in more comes last, so it can replace the context, even by undefined.
    const ask = (path: string, more: object = {}) =>
      browser.getWindowUrl({ virtualPath: path, contextType: "user", ...more });
    expect(await ask(virtualPath)).toEqual(found);
    // With the datastore named, a relative path gives the same answer with or without a leading
    // slash.
    for (const path of ["photos/a.JPG", "/photos/a.JPG"]) {
      expect(await ask(path, { datastoreGuid: "g" })).toEqual(found);
    }
    // The last two show that a missing file and a file of another vault are answered in the same
    // words.
    for (const [path, more, message] of [
      ["photos/a.JPG", {}, "datastoreGuid is required for relative paths"],
      ["photos/a.JPG", { datastoreGuid: "g", contextType: "app" }, "No active vault in execution context"],
      [virtualPath, { contextType: undefined }, "Unknown context type: undefined"],
      [`vault://${VAULT}/gone`, {}, "File not found or permission denied"],
      ["vault://vault-2b/a", {}, "File not found or permission denied"],
    ] as const) {
      expect(await ask(path, more)).toMatchObject({ success: false, message });
    }
    // A name without a known extension falls back to the general binary type.
    expect(getMimeType("README")).toBe("application/octet-stream");
  });
});
