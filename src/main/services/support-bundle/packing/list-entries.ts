import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import type { ArchiveSource } from "../../archive/create-archive.ts";
import { LOG_RETENTION_DAYS, MAX_LOG_FILE_BYTES } from "../logs/bundle-log-file.ts";
import type { CollectedBundle } from "./collected-bundle.ts";

export type BundleEntry = Exclude<ArchiveSource, { type: "directory" | "glob" }> & {
  readonly entryData: { readonly name: string };
};

const MANIFEST = "manifest.json";

/** What the archive holds, in its order, without what the person keeps to themselves. */
export function listEntries(bundle: CollectedBundle, leftOut: readonly string[] = []): BundleEntry[] {
  const { screenshot, systemInfo, logFiles, diagnosticFiles } = bundle;
  const entries = [
    ...(screenshot
      ? [{ ...named("screenshot.png"), type: "buffer" as const, data: Buffer.from(screenshot) }]
      : []),
    jsonEntry("system-info.json", JSON.stringify(systemInfo, null, 2)),
    ...logFiles.map(({ name, path }) => ({ ...named(`logs/${name}`), type: "file" as const, path })),
    ...diagnosticFiles.map(({ name, json }) => jsonEntry(name, json)),
  ].filter(({ entryData }) => !leftOut.includes(entryData.name));
  const names = entries.map(({ entryData }) => entryData.name);
  const manifest = jsonEntry(MANIFEST, JSON.stringify(describeBundle(bundle, names), null, 2));
  const place = names.findIndex((name) => name !== "screenshot.png" && name !== "system-info.json");
  return entries.toSpliced(place < 0 ? names.length : place, 0, manifest);
}

function describeBundle({ logFiles }: CollectedBundle, filesIncluded: readonly string[]) {
  return {
    bundleVersion: "2.0.0",
    createdAt: new Date().toISOString(),
    appVersion: getPlatformShell().application.version,
    platform: process.platform,
    filesIncluded,
    logsTailed: logFiles
      .filter(({ name, wasTailed }) => wasTailed && filesIncluded.includes(`logs/${name}`))
      .map(({ name, originalSizeBytes }) => ({ name, originalSizeBytes, includedBytes: MAX_LOG_FILE_BYTES })),
    logRetentionDays: LOG_RETENTION_DAYS,
  };
}

const named = (name: string) => ({ entryData: { name } });

const jsonEntry = (name: string, data: string) => ({ ...named(name), type: "string" as const, data });
