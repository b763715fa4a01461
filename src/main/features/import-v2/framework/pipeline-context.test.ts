/*
 * Checks the error counts of a pipeline context and what it logs when a stage tells of its work.
 * Each case gets a fresh context with a mocked logger. The other dependencies are left out behind
 * a cast, so only methods that do without them can be called here.
 */
import { expect, it, vi } from "vitest";
import { CancellationToken } from "./cancellation-token.ts";
import { PipelineContext, type PipelineContextOptions } from "./pipeline-context.ts";

function createContext() {
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const context = new PipelineContext({
    importId: "import-1",
    correlationId: "run-1",
    cancellationToken: new CancellationToken(),
    logger,
  } as unknown as PipelineContextOptions);
  return { context, logger };
}

it("counts what went wrong, and tells a fatal error from one that the import survives", () => {
  const { context, logger } = createContext();
  const cause = new Error("disk");
  context.pushError({ stage: "diff", code: "X", message: "odd row", recoverable: true, cause });
  context.pushWarning({ stage: "diff", code: "Y", message: "odd", details: 3 });
  // Without an `onProgress` callback this must do nothing rather than throw.
  context.emitProgress(5, "nobody listens");
  expect(context.hasFatalErrors()).toBe(false);
  expect(logger.error).toHaveBeenCalledWith(
    "Stage error: odd row",
    cause,
    expect.objectContaining({ code: "X", recoverable: true }),
  );
  context.pushError({ stage: "diff", code: "Z", message: "lost", recoverable: false });
  expect(context.hasFatalErrors()).toBe(true);
  // Of two errors one is fatal, which leaves 2 - 1 = 1 recoverable; the warning is counted apart.
  expect(context.getErrorSummary()).toEqual({
    errorCount: 2,
    warningCount: 1,
    fatalCount: 1,
    recoverableCount: 1,
  });
});

const file = { name: "a.zip", sourcePath: "/a.zip", sizeBytes: 5 };
const noArchive = { containsEmbeddedMedia: false };

// Each row holds a metadata key, what the stage provides, and the part of the logged summary to
// expect. "secret" stands where imported content could be. Its 6 characters give `rawDataBytes`,
// and of the two manifest entries only the file counts, with its 5 bytes.
it.each([
  ["extraction", { rawData: "secret" }, { inputType: "none", rawDataKind: "string", rawDataBytes: 6 }],
  ["extraction", { files: { type: "files", files: [file, file] } }, { fileCount: 2, hasRawData: false }],
  [
    "transformation",
    {
      blockCount: 2,
      pluginMetadata: { title: "secret" },
      sourceArchive: { type: "archive", file, ...noArchive },
    },
    {
      pluginMetadataKeys: ["title"],
      resourceCount: 0,
      sourceArchive: { type: "archive", fileCount: 1, originalFilename: "a.zip", ...noArchive },
    },
  ],
  [
    "transformation",
    {
      sourceArchive: {
        type: "manifest",
        entries: [{ kind: "file", sizeBytes: 5 }, { kind: "folder" }],
        ...noArchive,
      },
    },
    { sourceArchive: { type: "manifest", fileCount: 1, totalSizeBytes: 5, ...noArchive } },
  ],
  ["diff", { stats: { added: 2 }, sample: "secret", rows: ["secret"] }, { stats: { added: 2 } }],
  ["parsing", { annotatedCount: 1 }, { annotatedCount: 1, errorCount: 0, diagnostics: undefined }],
  ["cleanup", { success: true, artifactsReady: ["secret"] }, { success: true, artifactsReadyCount: 1 }],
  ["other", ["secret"], { kind: "array", keys: ["0"] }],
  ["other", 5, { value: 5 }],
])("logs of the %s metadata only counts and flags", (key, metadata, summary) => {
  const { context, logger } = createContext();
  context.provide(key, "replaced");
  // Providing a key again replaces the earlier value.
  context.provide(key, metadata);
  // `toBe` demands the very same object: only the log gets a summary.
  expect(context.stages[key]).toBe(metadata);
  const attributes = logger.debug.mock.lastCall?.[1];
  expect(attributes).toMatchObject({ stage: key, metadata: summary });
  // `toMatchObject` tolerates extra properties, so a leaked value would show only in this search
  // of all the attributes.
  expect(JSON.stringify(attributes)).not.toContain("secret");
});
