import { useLayoutEffect, useRef, useState } from "react";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import type { OwnWriting } from "./own-writing.ts";
import { OwnWritingLines } from "./own-writing-lines.tsx";

interface WrittenHereProps {
  readonly writings: readonly OwnWriting[];
  readonly onOpen: () => void;
  /** It scrolls with what is above it. */
  readonly isInList?: boolean;
  /** Hears how many pixels it needs, as long as nobody has asked for more of it. */
  readonly onMeasure?: (height: number) => void;
}

const SHOWN = 2;

/** Below what the vault holds, in sight however much that is if there is room. */
export function WrittenHere({ writings, onOpen, isInList = false, onMeasure }: WrittenHereProps) {
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? writings : writings.slice(0, SHOWN);
  const section = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (!isWhole) onMeasure?.(section.current!.scrollHeight);
  });
  return (
    <section
      ref={section}
      aria-label="Written here"
      className={cx(
        "border-t border-border-subtle pt-2 pb-3",
        !isInList && "max-h-1/2 shrink-0 overflow-y-auto px-3",
      )}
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
