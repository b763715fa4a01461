import type { UseQueryResult } from "@tanstack/react-query";
import { CircleCheck, File, Folder, TriangleAlert } from "lucide-react";
import { countOf, formatBytes } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { TextField } from "../primitives/field.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { changeDraft } from "./import-draft.ts";
import type { Importer } from "./importers.ts";
import type { FoundExport } from "./look-into-export.ts";
import { cleanPath, isWholePath } from "./recognise-export.ts";

interface ExportFieldProps {
  readonly importer: Importer;
  readonly path: string;
  readonly found: UseQueryResult<FoundExport | null>;
  readonly isChoosing: boolean;
  readonly choiceError: Error | null;
  readonly onChoose: () => void;
  readonly onChange: (path: string) => void;
}

/** A folder from the system's dialog, or any path that is typed, and what was found there. */
export function ExportField({ importer, path, found, isChoosing, choiceError, ...on }: ExportFieldProps) {
  const typed = cleanPath(path);
  const isWrong = found.data === null || (typed !== "" && !isWholePath(typed));
  const problem = isWrong
    ? "There is nothing at this path."
    : (choiceError?.message ?? found.error?.message ?? null);
  return (
    <div>
      <div className="flex items-start gap-2">
        <TextField
          label={importer.supportsDirectory ? "Unpacked export" : "Export"}
          placeholder={importer.supportsDirectory ? "Path of the folder, or of a file" : "Path of the file"}
          value={path}
          error={problem}
          spellCheck={false}
          autoComplete="off"
          onChange={(event) => on.onChange(event.target.value)}
          className="min-w-0 flex-1"
        />
        <Button kind={path ? "normal" : "primary"} busy={isChoosing} onClick={on.onChoose} className="mt-6.5">
          Choose folder
        </Button>
      </div>
      <div aria-live="polite" className="mt-3">
        {found.isLoading && <Skeleton className="h-16" />}
        {found.data && <Found importer={importer} found={found.data} />}
      </div>
    </div>
  );
}

function Found({ importer, found }: { importer: Importer; found: FoundExport }) {
  const { isDirectory, entries, entryCount, recognition } = found;
  const { isCertain, doubt, better, fileCount, totalBytes } = recognition;
  const size = isDirectory
    ? `${countOf(fileCount, "file")}, ${formatBytes(totalBytes)}`
    : formatBytes(totalBytes);
  return (
    <div className="rounded-lg bg-surface-1 px-3.5 py-3 dark:bg-surface-2">
      <div className="flex items-start gap-2.5">
        {doubt ? (
          <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-accent-warning" />
        ) : (
          <CircleCheck
            aria-hidden
            className={cx("mt-0.5 size-4 shrink-0", isCertain ? "text-accent-success" : "text-text-tertiary")}
          />
        )}
        <div className="min-w-0 flex-1">
          <p className="flex flex-wrap justify-between gap-x-4">
            <span className="min-w-0 flex-1 basis-48 font-medium">
              {doubt ?? `${isCertain ? "This is" : "This may be"} an export of ${importer.name}`}
            </span>
            <span className="text-text-tertiary">{size}</span>
          </p>
          {better && (
            <Button size="small" className="mt-2" onClick={() => changeDraft({ path: better.path })}>
              Use “{better.name}”
            </Button>
          )}
          {entries.length > 0 && !better && (
            <ul className="mt-2 flex flex-col gap-0.5 text-text-secondary">
              {entries.map((entry) => (
                <li key={entry.path} className="flex items-center gap-2">
                  {entry.isDirectory ? (
                    <Folder aria-label="Folder" className="size-3.5 shrink-0 text-text-tertiary" />
                  ) : (
                    <File aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
                  )}
                  <span className="min-w-0 flex-1 truncate">{entry.name}</span>
                  {!entry.isDirectory && (
                    <span className="text-text-tertiary tabular-nums">{formatBytes(entry.size)}</span>
                  )}
                </li>
              ))}
              {entryCount > entries.length && (
                <li className="pl-5.5 text-text-tertiary">
                  and {countOf(entryCount - entries.length, "more", "more")}
                </li>
              )}
            </ul>
          )}
        </div>
      </div>
    </div>
  );
}
