import { useState } from "react";
import { Button } from "../primitives/button.tsx";
import type { OwnWriting } from "./own-writing.ts";
import { OwnWritingLines } from "./own-writing-lines.tsx";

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
        {shown.map((writing) => (
          <li key={writing.id}>
            <a
              href={writing.href}
              onClick={onOpen}
              className="flex rounded-md px-2 py-1.5 hover:bg-surface-1 dark:hover:bg-surface-2"
            >
              <OwnWritingLines writing={writing} isPassage />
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
