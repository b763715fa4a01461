import { hash } from "node:crypto";
import { posix } from "node:path";
import type { LocalAiFamily } from "../local-ai-families.ts";

/** Vaults keep these names: another form of them would delete every block and add it anew. */
const UID_LENGTH = 32;

export const buildLocalAiRootSourceUid = (pluginId: string): string => uidOf("root", pluginId);

export const buildLocalAiTypeContainerSourceUid = (pluginId: string, family: LocalAiFamily): string =>
  uidOf("type", pluginId, family);

export const buildLocalAiRemovedContainerSourceUid = (pluginId: string, family: LocalAiFamily): string =>
  uidOf("removed", pluginId, family);

/**
 * What has an id of its own keeps its name wherever its file is moved. The file's name counts as well: the logs of helpers
 * and of resumed sessions bear the id of the session that they came from.
 */
export function buildLocalAiSourceUid(
  pluginId: string,
  family: LocalAiFamily,
  relativePath: string,
  nativeId?: string,
): string {
  return nativeId === undefined
    ? uidOf("file", pluginId, family, relativePath)
    : uidOf("native", pluginId, family, posix.basename(relativePath), nativeId);
}

export const buildLocalAiArtifactRootSourceUid = (
  pluginId: string,
  family: LocalAiFamily,
  artifactDir: string,
): string => uidOf("artifact", pluginId, family, artifactDir);

export const buildLocalAiChildSourceUid = (parentUid: string, kind: string, key: string | number): string =>
  uidOf("child", parentUid, kind, key);

function uidOf(...parts: readonly (string | number)[]): string {
  return hash("sha256", JSON.stringify(parts)).slice(0, UID_LENGTH);
}
