import { Plus } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../primitives/icon-button.tsx";
import { hrefTo } from "../routing/route.ts";

interface SidebarSectionProps {
  readonly title: string;
  /** Where all of it is listed. */
  readonly path: string;
  readonly rowCount: number;
  readonly addLabel: string;
  readonly onAdd: () => void;
  readonly children: ReactNode;
}

const HEADER_REM = 2;
const ROW_REM = 1.75;
const ROWS_ALWAYS_SEEN = 3;

/** Where there is too little room for all rows, the sections give way, each down to this height. Below it, all scroll. */
export const leastHeight = (rowCount: number): string =>
  `${HEADER_REM + ROW_REM * Math.min(rowCount, ROWS_ALWAYS_SEEN)}rem`;

/** A list of links, as high as its rows need. */
export function SidebarSection({ title, path, rowCount, addLabel, onAdd, children }: SidebarSectionProps) {
  return (
    <section
      aria-label={title}
      className="flex flex-col low:shrink-0 collapsed:shrink-0"
      style={{ minHeight: leastHeight(rowCount) }}
    >
      <header className="flex items-center justify-between pl-2 collapsed:hidden">
        <a
          href={hrefTo(path)}
          className="rounded text-xs font-medium text-text-tertiary hover:text-text-primary"
        >
          {title}
        </a>
        <IconButton icon={Plus} label={addLabel} side="right" onClick={onAdd} />
      </header>
      <div className="-mx-2 min-h-0 flex-1 overflow-y-auto px-2 pt-0.5">{children}</div>
    </section>
  );
}
