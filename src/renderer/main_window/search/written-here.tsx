import { useState } from "react";
import { formatDay } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { MarkedText } from "./marked-text.tsx";
import type { OwnWriting } from "./own-writing.ts";
import { OwnWritingIcon } from "./own-writing-icon.tsx";

interface WrittenHereProps {
  readonly writings: readonly OwnWriting[];
  readonly onOpen: () => void;
}

const SHOWN = 2;

/** Below what the vault holds, in sight however much that is. */
export function WrittenHere({ writings, onOpen }: WrittenHereProps) {
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? writings : writings.slice(0, SHOWN);
  return (
    <section
      aria-label="Written here"
      className="max-h-1/2 shrink-0 overflow-y-auto border-t border-border-subtle px-3 pt-2 pb-3"
    >
      <h2 className="px-2 pb-1 text-xs font-medium text-text-tertiary">Written here</h2>
      <ul>
        {shown.map(({ id, kind, title, excerpt, time, href }) => (
          <li key={id}>
            <a
              href={href}
              onClick={onOpen}
              className="block rounded-md px-2 py-1.5 hover:bg-surface-1 dark:hover:bg-surface-2"
            >
              <span className="flex items-center gap-2.5">
                <OwnWritingIcon kind={kind} className="text-text-tertiary" />
                <span className="min-w-0 flex-1 truncate font-medium">
                  <MarkedText pieces={title} />
                </span>
                <span className="shrink-0 text-xs text-text-tertiary">{formatDay(time)}</span>
              </span>
              {excerpt && (
                <span className="mt-0.5 line-clamp-2 pl-6.5 break-words text-text-secondary">
                  <MarkedText pieces={excerpt} />
                </span>
              )}
            </a>
          </li>
        ))}
      </ul>
      {shown.length < writings.length && (
        <Button kind="quiet" size="small" className="ml-4" onClick={() => setWhole(true)}>
          Show {writings.length - shown.length} more
        </Button>
      )}
    </section>
  );
}
