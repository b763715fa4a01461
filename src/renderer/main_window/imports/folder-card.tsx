/*
 * Shows a card that sums up a folder before it is imported. The contents come from
 * useFolderContents and are boiled down to a headline of totals and a short list of facts, in
 * which a fact without anything to tell is false and gets no row. The two helpers at the end keep
 * the wording honest: one says when a list is cut short, the other what the import leaves out.
 */
import { Cloud, EyeOff, FileText, Folder, FolderCheck, type LucideIcon } from "lucide-react";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import type { FolderContents } from "./look-into-folder.ts";
import { type FolderToCount, useFolderContents } from "./use-folder-contents.ts";

/**
 * Caps for the two lists. They rely on the order in which the entries arrive, since nothing is
 * sorted here.
 */
const SHOWN_KINDS = 5;
const SHOWN_FOLDERS = 3;

/** What an import of a folder would bring. */
export function FolderCard({ name, ...folder }: { readonly name: string } & FolderToCount) {
  const contents = useFolderContents(folder);
  const { fileCount, symlinkCount, folderCount, totalSizeBytes, truncated, topExtensions, cloudSync } =
    contents;
  const kinds = topExtensions
    .slice(0, SHOWN_KINDS)
    .map(({ extension, count }) => `${formatCount(count)} .${extension}`);
  const folders = contents.topLevelFolders
    .slice(0, SHOWN_FOLDERS)
    .map(({ relativePath, fileCount: files }) => `${relativePath} (${formatCount(files)})`);
  // Each text doubles as the row's key. A false one is skipped when the rows are drawn, so an
  // empty category leaves no lone icon behind.
  const facts: readonly (readonly [LucideIcon, string | false])[] = [
    [FileText, kinds.length > 0 && listMost(kinds, contents.topExtensions)],
    [Folder, folders.length > 0 && listMost(folders, contents.topLevelFolders)],
    [EyeOff, describeLeftOut(contents)],
    [Cloud, cloudSync.detected && cloudSync.message],
  ];
  // The folder itself is none of its subfolders.
  const subfolders = folderCount > 1 ? ` in ${countOf(folderCount - 1, "subfolder")}` : "";
  return (
    <div className="flex animate-fade items-start gap-3.5 rounded-xl bg-surface-1 p-4 dark:bg-surface-2">
      <span className="flex size-10 shrink-0 items-center justify-center rounded-lg bg-accent-primary/10 text-accent-primary">
        <FolderCheck aria-hidden className="size-5" />
      </span>
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{name}</p>
        <p className="text-text-secondary">
          {truncated && "More than "}
          {/* A link comes in as a file, wherever it leads. */}
          {countOf(fileCount + symlinkCount, "file")}
          {subfolders}, {formatBytes(totalSizeBytes)}
        </p>
        <ul className="mt-2.5 flex flex-col gap-1">
          {facts.map(
            ([Icon, text]) =>
              text && (
                <li key={text} className="flex items-start gap-1.5">
                  <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
                  <span className="min-w-0 break-words">{text}</span>
                </li>
              ),
          )}
        </ul>
      </div>
    </div>
  );
}

/**
 * With 8 extensions of which 5 are shown the line starts with "Mostly "; with 4 of 4 it is the
 * plain list.
 */
const listMost = (shown: readonly string[], all: readonly unknown[]): string =>
  `${all.length > shown.length ? "Mostly " : ""}${shown.join(", ")}`;

function describeLeftOut(contents: FolderContents): string | false {
  const { excludedHidden, excludedNoise, excludedBlacklisted, excludedUserRule, unreadableCount } = contents;
  const parts = [
    [excludedHidden, "hidden"],
    [excludedNoise, "of no use to people"],
    [excludedUserRule, "as you wish"],
    [excludedBlacklisted, "protected"],
    [unreadableCount, "unreadable"],
  ] as const;
  // Reasons with a count of zero are dropped. With 12 hidden and 1 unreadable this gives "Left
  // out: 12 hidden, 1 unreadable", and with no count above zero the result is false.
  const told = parts.filter(([count]) => count > 0).map(([count, what]) => `${formatCount(count)} ${what}`);
  return told.length > 0 && `Left out: ${told.join(", ")}`;
}
