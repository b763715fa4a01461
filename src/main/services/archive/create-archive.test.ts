import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { type ArchiveSource, createArchive } from "./create-archive.ts";
import { readZip } from "./testing/read-zip.ts";

OTelLoggerFactory.setLogLevel("error");

function readerOfZip(archive: string): (name: string) => Buffer | undefined {
  const entries = readZip(archive);
  return (name) => entries.get(name);
}

function readerOfTar(archive: string): (name: string) => Buffer | undefined {
  const folder = tempFolder();
  execFileSync("tar", ["-xf", archive, "-C", folder]);
  return (name) => readFileSync(join(folder, name));
}

describe("createArchive", () => {
  it.each(["zip", "tar"] as const)(
    "puts every kind of source into a %s archive, and tells what is missing",
    async (format) => {
      const folder = tempFolder();
      const file = (name: string) => join(folder, name);
      mkdirSync(file("photos/2024"), { recursive: true });
      writeFileSync(file("photos/2024/b.jpg"), "picture");
      writeFileSync(file("a.txt"), "ä".repeat(100_000));
      writeFileSync(file("empty"), "");
      symlinkSync("/etc/passwd", file("link"));
      const output = file(`out.${format}`);

      const result = await createArchive(
        output,
        [
          { type: "file", path: file("a.txt"), entryData: { name: "texts/a.txt" } },
          { type: "file", path: file("gone") },
          { type: "file", path: file("link") },
          { type: "file", path: file("empty"), entryData: { name: "empty" } },
          { type: "tar" } as unknown as ArchiveSource,
          { type: "string", data: "text", entryData: { name: "string" } },
          { type: "buffer", data: Buffer.of(0, 255), entryData: { name: "bytes" } },
          { type: "directory", path: file("photos"), destPath: "album" },
          { type: "glob", pattern: "*.txt", options: { cwd: folder } },
        ],
        format,
      );
      const contentOf = format === "zip" ? readerOfZip(output) : readerOfTar(output);

      expect(contentOf("texts/a.txt")?.equals(readFileSync(file("a.txt")))).toBe(true);
      expect(contentOf("album/2024/b.jpg")?.toString()).toBe("picture");
      expect(contentOf("bytes")).toEqual(Buffer.of(0, 255));
      expect(contentOf("empty")).toHaveLength(0);
      expect(result.filesAdded).toEqual(expect.arrayContaining(["texts/a.txt", "empty", "string", "a.txt"]));
      expect(result.totalBytes).toBe(readFileSync(output).length);
      expect(result.errors.map(({ file: path, error }) => [path, error.message])).toEqual([
        [file("gone"), expect.stringContaining("ENOENT")],
        [file("link"), expect.stringContaining("ELOOP")],
        ["unknown", "Unsupported source type: tar"],
      ]);
    },
  );

  it("ends soon after it is cancelled, and adds nothing when it was before", async () => {
    const folder = tempFolder();
    const path = join(folder, "large");
    writeFileSync(path, "");
    truncateSync(path, 20 * 1024 ** 3);
    const cancelling = new AbortController();
    const creation = createArchive(join(folder, "out.zip"), [{ type: "file", path }], "zip", {
      signal: cancelling.signal,
    });
    setTimeout(() => cancelling.abort("enough"), 50);
    await expect(creation).rejects.toThrow("Archive creation cancelled");

    const signal = AbortSignal.abort(new Error("The user left"));
    await expect(createArchive(join(folder, "out.zip"), [], "zip", { signal })).rejects.toThrow(
      "The user left",
    );
  });

  it("fails when the output can't be written", async () => {
    const folder = tempFolder();
    const sources: ArchiveSource[] = [{ type: "string", data: "a", entryData: { name: "a" } }];
    await expect(createArchive(join(folder, "no", "out.zip"), sources)).rejects.toThrow("ENOENT");
  });
});
