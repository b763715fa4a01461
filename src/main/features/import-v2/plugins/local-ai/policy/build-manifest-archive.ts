import type { SourceArchiveDescriptor, SourceArchiveEntry } from "../../../framework/source-archive.ts";
import { LOCAL_AI_PROJECTION_POLICY_VERSION, type LocalAiProfile } from "../local-ai-profile.ts";

/** Tells what was there. A copy of the home would also hold its secrets. */
export function buildLocalAiManifestArchive({
  profile,
  rootPath,
  entries,
  recognizedCount,
  skippedCount,
}: {
  readonly profile: LocalAiProfile;
  readonly rootPath: string;
  readonly entries: readonly SourceArchiveEntry[];
  readonly recognizedCount: number;
  readonly skippedCount: number;
}): Extract<SourceArchiveDescriptor, { type: "manifest" }> {
  const counts = `recognized=${recognizedCount}, skipped=${skippedCount}`;
  const policy = `projectionPolicy=${LOCAL_AI_PROJECTION_POLICY_VERSION}`;
  return {
    type: "manifest",
    rootPath,
    entries,
    containsEmbeddedMedia: false,
    description: `${profile.displayName} app-home manifest (${counts}, ${policy})`,
  };
}
