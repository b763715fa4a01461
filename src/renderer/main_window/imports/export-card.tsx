/*
 * Shows what was recognised at the chosen path before it is imported. The heading says how sure
 * the recognition is or how many sources will come of several files, and below it stand size, day,
 * refused files and a list of contents. All of it is derived from the importer and the found
 * export; the card keeps no state.
 */
import { AudioLines, FileCheck, FileText, Folder, FolderCheck, Image, type LucideIcon } from "lucide-react";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { countOf } from "../formats/numbers.ts";
import { formatDay } from "../formats/times.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import type { Importer } from "./importers.ts";
import type { FoundExport } from "./recognise-export.ts";
import { Refused } from "./refused.tsx";

interface ExportCardProps {
  readonly importer: Importer;
  readonly found: FoundExport;
  /** It was found in a folder that was chosen. */
  readonly isInside: boolean;
  /** Whether each of several files becomes a source. */
  readonly isPerFile: boolean;
}

/** What was recognised as an export, and what is in it. */
export function ExportCard({ importer, found, isInside, isPerFile }: ExportCardProps) {
  // A refusal is passed its name only if that is neither the export's own nor its folder's, so
  // that a name isn't repeated needlessly.
  const { name, folderName, updatedAt, contents, isCertain, isDirectory, files, refused = [] } = found;
  // The check mark in the icon stands for certainty, for folders and files alike.
  const Icon = isDirectory ? (isCertain ? FolderCheck : Folder) : isCertain ? FileCheck : FileText;
  // Contents may be missing. Then no size can be given, and the list of contents is left out too.
  const size = contents ? formatBytes(contents.totalBytes) : "Very large";
  return (
    <div className="flex animate-fade items-start gap-3.5 rounded-xl bg-surface-1 p-4 dark:bg-surface-2">
      <span className="flex size-10 shrink-0 items-center justify-center rounded-lg bg-accent-primary/10 text-accent-primary">
        <Icon aria-hidden className="size-5" />
      </span>
      <div className="min-w-0 flex-1">
        <p className="font-medium">
          {describe(
            importer,
            isCertain,
            importer.supportsMultipleFiles && files ? { count: files.length, isPerFile } : undefined,
          )}
        </p>
        <p className="truncate text-text-secondary">
          {size}, from {formatDay(updatedAt)}
          {isInside && (isDirectory ? `, in the folder “${name}”` : `, the file “${name}”`)}
        </p>
        {refused.map((each) => (
          <div key={`${each.name} ${each.reason}`} className="mt-1 flex text-text-secondary">
            <Refused refusal={each} {...(![name, folderName].includes(each.name) && { name: each.name })} />
          </div>
        ))}
        {contents && <Contents importer={importer} contents={contents} />}
      </div>
    </div>
  );
}

/**
 * Words the heading. The caller passes files only if the importer supports several and the export
 * lists them: three files give "3 files for as many sources" when each becomes its own, otherwise
 * "3 files for one source".
 */
function describe(
  { name, guide }: Importer,
  isCertain: boolean,
  files: { readonly count: number; readonly isPerFile: boolean } | undefined,
): string {
  if (files)
    return `${countOf(files.count, "file")} for ${files.isPerFile ? "as many sources" : "one source"}`;
  // Without a main file, the kind of a file is all there is to know it by. What lies in use here is no export.
  if (!guide.mainFile || guide.mainFile.isInUse) return name;
  // Reached only with a main file that isn't in use, as the returns above have dealt with the
  // rest.
  return isCertain ? `${name} export` : `This may be an export of ${name}`;
}

/**
 * Lists the main file's contents, or the number of files if the importer has no main file,
 * followed by the media among them.
 */
function Contents({
  importer,
  contents,
}: {
  importer: Importer;
  contents: NonNullable<FoundExport["contents"]>;
}) {
  const { fileCount, pictureCount, recordingCount, documentCount } = contents;
  // Decides how the counts are told. With a main file, the number of files isn't shown, so no
  // count can repeat it and each one above 0 is told. Without one, 12 pictures among 30 files are
  // told, but 30 among 30 are not.
  const { mainFile } = importer.guide;
  // "30 files, 30 documents" would say the same twice.
  const isTelling = (count: number) => count > 0 && (mainFile !== undefined || count < fileCount);
  // Parts that aren't telling hold false and are skipped when rendering. The texts can serve as
  // keys because each count names a different thing.
  const parts: readonly (readonly [LucideIcon, string | false])[] = [
    [kindOf(importer.id).icon, mainFile ? mainFile.holds : countOf(fileCount, "file")],
    [Image, isTelling(pictureCount) && countOf(pictureCount, "picture")],
    [AudioLines, isTelling(recordingCount) && countOf(recordingCount, "recording")],
    [FileText, isTelling(documentCount) && countOf(documentCount, "document")],
  ];
  return (
    <ul className="mt-2.5 flex flex-wrap gap-x-5 gap-y-1">
      {parts.map(
        ([Icon, text]) =>
          text && (
            <li key={text} className="flex items-center gap-1.5">
              <Icon aria-hidden className="size-4 text-text-tertiary" />
              {text}
            </li>
          ),
      )}
    </ul>
  );
}
