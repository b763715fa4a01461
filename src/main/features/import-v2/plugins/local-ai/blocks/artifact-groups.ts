import { posix } from "node:path";
import type { LocalAiFamily } from "../local-ai-families.ts";
import type { LocalAiArtifactClassification } from "../policy/classify-artifact.ts";
import type { LocalAiArtifactKind } from "../policy/match-family.ts";

export interface LocalAiArtifactMember<File> {
  /** Below the assistant's home. */
  readonly relativePath: string;
  /** Below the artifact's own folder. */
  readonly artifactRelativePath: string;
  readonly file: File;
}

/** Files that make up one thing, such as a skill. */
export interface LocalAiArtifactGroup<File> {
  readonly artifactDir: string;
  readonly family: LocalAiFamily;
  readonly artifactKind: LocalAiArtifactKind;
  readonly primaryFile: LocalAiArtifactMember<File>;
  readonly memberFiles: readonly LocalAiArtifactMember<File>[];
}

type FileView = Pick<LocalAiArtifactClassification, "relativePath" | "family" | "artifactKind">;

/** The files that say what the others are about, the best one first. */
export const PRIMARY_MARKER_BASENAMES: readonly string[] = [
  "skill.md",
  "agents.md",
  "claude.md",
  "agent.md",
  "command.md",
  "prompt.md",
  "readme.md",
];

export function groupLocalAiArtifacts<File>(
  files: readonly File[],
  view: (file: File) => FileView = (file) => file as FileView,
): LocalAiArtifactGroup<File>[] {
  const groups = new Map<string, { family: LocalAiFamily; artifactDir: string; files: File[] }>();
  for (const file of files) {
    const { family, relativePath } = view(file);
    if (family === null || family === "conversations") continue;
    const artifactDir = deriveArtifactDir(family, toSlashes(relativePath));
    const name = JSON.stringify([family, artifactDir]);
    const group = groups.get(name) ?? { family, artifactDir, files: [] };
    groups.set(name, group);
    group.files.push(file);
  }
  return [...groups.values()]
    .map(({ family, artifactDir, files: members }) => {
      const memberFiles = members
        .map((file) => toMember(file, toSlashes(view(file).relativePath), artifactDir))
        .sort((a, b) => a.relativePath.localeCompare(b.relativePath));
      const primaryFile = pickPrimaryFile(memberFiles);
      const { artifactKind } = view(primaryFile.file);
      return { artifactDir, family, artifactKind, primaryFile, memberFiles };
    })
    .sort((a, b) => a.artifactDir.localeCompare(b.artifactDir));
}

export function pickPrimaryFile<File>(
  members: readonly LocalAiArtifactMember<File>[],
): LocalAiArtifactMember<File> {
  for (const marker of PRIMARY_MARKER_BASENAMES) {
    const marked = members.find(({ relativePath }) => posix.basename(relativePath).toLowerCase() === marker);
    if (marked) return marked;
  }
  const depthOf = ({ artifactRelativePath }: LocalAiArtifactMember<File>) =>
    artifactRelativePath.split("/").length;
  const rankOf = ({ relativePath }: LocalAiArtifactMember<File>) => (isMarkdownPath(relativePath) ? 0 : 1);
  return members.toSorted(
    (a, b) =>
      depthOf(a) - depthOf(b) || rankOf(a) - rankOf(b) || a.relativePath.localeCompare(b.relativePath),
  )[0]!;
}

/** A file that stands for itself, without a folder of its own. */
export function isDirectFileArtifact<File>({
  artifactDir,
  primaryFile,
}: LocalAiArtifactGroup<File>): boolean {
  return artifactDir === primaryFile.relativePath;
}

export function isMarkdownPath(path: string): boolean {
  return /\.(?:md|markdown|mdx)$/i.test(path);
}

/** Only skills have folders. Those that come with an assistant lie together in a hidden one. */
function deriveArtifactDir(family: LocalAiFamily, path: string): string {
  const segments = path.split("/");
  if (family !== "skills") return path;
  const depth = segments[1]?.startsWith(".") ? 3 : 2;
  return segments.slice(0, depth).join("/");
}

function toMember<File>(file: File, relativePath: string, artifactDir: string): LocalAiArtifactMember<File> {
  const artifactRelativePath = posix.relative(artifactDir, relativePath) || posix.basename(relativePath);
  return { relativePath, artifactRelativePath, file };
}

const toSlashes = (path: string): string => path.replaceAll("\\", "/");
