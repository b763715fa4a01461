/*
 * Lets the user pick one of several exports found in a folder, or take them all at once. It holds
 * no choice itself: a click hands the path to the parent, which decides what follows.
 */
import { FileText, Folder } from "lucide-react";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { formatDay } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import type { FoundExport } from "./recognise-export.ts";

interface ExportChoiceProps {
  /**
   * Shown in the order given. Paths must be unique, as they are the keys of the list.
   */
  readonly exports: readonly FoundExport[];
  /**
   * Gets the path and not the name, since files in different folders can share a name. The
   * button's title shows the path for the same reason.
   */
  readonly onChoose: (path: string) => void;
  /** None where only one can be imported. */
  readonly onChooseAll: (() => void) | undefined;
}

/** For a folder that holds several exports, such as that of all downloads. */
export const ExportChoice = ({ exports, onChoose, onChooseAll }: ExportChoiceProps) => (
  <section aria-labelledby="exports">
    <h2 id="exports" className="mb-1.5 font-medium">
      Which of these exports?
    </h2>
    <ul className="-mx-2.5">
      {exports.map(({ path, name, updatedAt, contents, isDirectory }) => {
        // The icon tells only folder from file. An export without contents shows its day alone,
        // without a size.
        const Icon = isDirectory ? Folder : FileText;
        return (
          <li key={path}>
            <button
              type="button"
              onClick={() => onChoose(path)}
              title={path}
              className="flex w-full items-center gap-2.5 rounded-md px-2.5 py-1.5 text-left hover:bg-surface-2"
            >
              <Icon aria-hidden className="size-4 shrink-0 text-text-tertiary" />
              <span className="min-w-0 flex-1 truncate">{name}</span>
              <span className="shrink-0 text-text-tertiary">
                {contents && `${formatBytes(contents.totalBytes)}, `}
                {formatDay(updatedAt)}
              </span>
            </button>
          </li>
        );
      })}
    </ul>
    {onChooseAll && (
      <Button onClick={onChooseAll} className="mt-2">
        Each of them
      </Button>
    )}
  </section>
);
