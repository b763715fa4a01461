/*
 * Runs the archive.createZip action on a real temporary folder and checks the archive that comes
 * out. Before each test, a fresh folder and registry are made, and the subsystem is started with a
 * platform whose folders lie below that root. The helpers write files whose content is their own
 * relative path, call the action through the registry and read the entry names back.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { testInvocation } from "../action-registry/testing/test-invocation.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import { ArchiveSubsystem } from "./archive-subsystem.ts";
import type { CreateZipOutput } from "./create-zip-schema.ts";
import { readZip } from "./testing/read-zip.ts";

OTelLoggerFactory.setLogLevel("error");

let root: string;
let actions: ActionRegistry;
let subsystem: ArchiveSubsystem;

beforeEach(async () => {
  root = tempFolder();
  // Downloads and desktop don't exist, so the service drops them and the roots come down to the
  // vault and documents.
  for (const folder of ["vault", "vault-2", "documents"]) mkdirSync(at(folder));
  actions = new ActionRegistry();
  const application = { getPath: (name: string) => at(name) };
  const services = { ActionRegistry: actions };
  const create = (eventBus: CentralEventBus) => new ArchiveSubsystem(eventBus);
  ({ subsystem } = await startSubsystem(create, services, { application }));
});

const at = (...names: string[]) => join(root, ...names);

function write(...names: string[]) {
  mkdirSync(dirname(at(...names)), { recursive: true });
  writeFileSync(at(...names), names.join("/"));
}

/**
 * The vault's default applies only to undefined, so an empty string reaches the service and stands
 * for no active vault.
 */
async function createZip(
  input: object,
  { activeVaultPath = at("vault"), signal = undefined as AbortSignal | undefined } = {},
) {
  const { inputSchema, execute } = actions.get("archive.createZip")!;
  const ctx = { activeVaultPath } as ExecutionContext;
  // Parsed here because execute is called directly. The input comes last, so a test can replace
  // the default output path.
  const parsed = inputSchema.parse({ outputPath: at("documents", "out.zip"), ...input });
  return (await execute(parsed, testInvocation(ctx, { abortSignal: signal }))) as CreateZipOutput;
}

const namesIn = (archive: string) => [...readZip(archive).keys()].sort();

describe("archive.createZip", () => {
  it("packs a folder without its links and tells of them", async () => {
    write("vault", "notes", "a.md");
    write("vault", "notes", "deep", "12:30 b.md");
    write("vault", "notes", "12:30 c.md");
    write("vault", "notes", "deep", "cache.log");
    write("vault-2", "secret.md");
    symlinkSync(at("vault-2"), at("vault", "notes", "link"));
    const result = await createZip({
      sources: [{ type: "directory", path: at("vault", "notes"), destPath: "../../mine" }],
      outputPath: at("documents", "new", "folder", "out.zip"),
      excludeGlobs: ["*.log"],
    });
    // The climbing parts of destPath are gone: "../../mine" becomes "mine" and takes the place of
    // "notes". cache.log falls to the pattern and secret.md lies behind the link, which leaves
    // three files.
    expect(namesIn(result.outputPath)).toEqual(["mine/12:30 c.md", "mine/a.md", "mine/deep/12:30 b.md"]);
    expect(result).toMatchObject({
      outputPath: at("documents", "new", "folder", "out.zip"),
      byteCount: readFileSync(result.outputPath).length,
      fileCount: 3,
      contentHashPrefix: expect.stringMatching(/^[0-9a-f]{16}$/),
      warnings: [`Skipped symlink: ${at("vault", "notes", "link")}`],
    });
    // The missing folders were made, and the temporary file is gone from beside the archive.
    expect(readdirSync(dirname(result.outputPath))).toEqual(["out.zip"]);
  });

  it("keeps files of the same name apart", async () => {
    for (const folder of ["one", "two", "three"]) write("vault", folder, "a.md");
    write("vault", "A.MD");
    write("vault", "12:30.md");
    const file = (...names: string[]) => ({ type: "file", path: at("vault", ...names) });
    const { outputPath } = await createZip({
      sources: [
        file("one", "a.md"),
        file("A.MD"),
        { type: "directory", path: at("vault", "two") },
        file("12:30.md"),
      ],
    });
    expect(namesIn(outputPath)).toEqual(["./12:30.md", "A (2).MD", "a (3).md", "a.md"]);

    // Relative to baseDir, the names differ by folder already and need no number.
    const named = await createZip({
      sources: [file("one", "a.md"), { type: "directory", path: at("vault", "three") }],
      baseDir: at("vault"),
      overwriteExisting: true,
    });
    expect(namesIn(named.outputPath)).toEqual(["one/a.md", "three/a.md"]);
  });

  it("reaches nothing outside the vault and the user's folders", async () => {
    write("vault", "a.md");
    // vault-2 begins with the same letters as vault, so comparing paths as mere text would let it
    // through.
    write("vault-2", "a.md");
    symlinkSync(at("vault", "a.md"), at("vault", "link.md"));
    symlinkSync(at("vault-2"), at("documents", "exit"));
    const sources = [{ type: "file", path: at("vault", "a.md") }];
    const outside = { name: "PathOutsideAllowedRootsError", roots: [at("vault"), at("documents")] };
    for (const path of [at("vault-2", "a.md"), at("documents", "exit", "a.md")]) {
      await expect(createZip({ sources: [{ type: "file", path }] })).rejects.toMatchObject(outside);
    }
    for (const outputPath of [at("vault-2", "out.zip"), at("documents", "exit", "new", "out.zip")]) {
      await expect(createZip({ sources, outputPath })).rejects.toMatchObject(outside);
    }
    await expect(createZip({ sources }, { activeVaultPath: "" })).rejects.toMatchObject({
      name: outside.name,
      roots: [at("documents")],
    });
    // The link leads to a file inside the vault, so its place is allowed and only being a link
    // rules it out.
    const link = { type: "file", path: at("vault", "link.md") };
    await expect(createZip({ sources: [link] })).rejects.toMatchObject({ name: "InputIsSymlinkError" });
    // No refused output left a file or the folder "new" behind, which shows that the check comes
    // before mkdir.
    expect(readdirSync(at("vault-2"))).toEqual(["a.md"]);
  });

  it("replaces an archive only when told so, and never packs the old one", async () => {
    write("documents", "a.md");
    write("documents", "out.zip");
    const sources = [{ type: "directory", path: at("documents") }];
    await expect(createZip({ sources })).rejects.toMatchObject({ name: "OutputExistsError" });
    expect(readFileSync(at("documents", "out.zip"), "utf8")).toBe("documents/out.zip");
    const { outputPath } = await createZip({ sources, overwriteExisting: true });
    // out.zip lies in the packed folder but is the target itself, so only a.md goes in.
    expect(namesIn(outputPath)).toEqual(["a.md"]);
  });

  it("leaves nothing behind when it is cancelled", async () => {
    write("vault", "a.md");
    const sources = [{ type: "file", path: at("vault", "a.md") }];
    await expect(createZip({ sources }, { signal: AbortSignal.abort() })).rejects.toThrow("aborted");
    expect(existsSync(at("documents", "out.zip"))).toBe(false);
    // The listing includes names that start with a dot, so it would also show a temporary file
    // left behind.
    expect(readdirSync(at("documents"))).toEqual([]);
  });

  it("takes its action along when it ends", async () => {
    const countActions = () => actions.discover({ domain: "archive" }).length;
    expect(countActions()).toBe(1);
    await subsystem.shutdown();
    expect(countActions()).toBe(0);
  });
});
