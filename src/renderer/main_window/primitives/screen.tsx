import { type ReactNode, useRef } from "react";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo, useRoute } from "../routing/route.ts";
import { cx } from "./cx.ts";
import { useKeptScroll } from "./kept-scroll.ts";
import { useScreenFocus } from "./use-screen-focus.ts";

const COLUMNS = { text: "max-w-2xl", wide: "max-w-6xl", window: "max-w-none" };

interface ScreenProps {
  readonly title: string;
  /** Stands in the title's place, such as a control that changes it. */
  readonly heading?: ReactNode;
  /** Beside the title, such as a choice of what is shown. */
  readonly aside?: ReactNode;
  /** One short sentence. */
  readonly description?: ReactNode;
  /** On the right of the header, the one that goes on last. */
  readonly actions?: ReactNode;
  /** "full" leaves the scrolling and the margins to the content. */
  readonly width?: keyof typeof COLUMNS | "full";
  /** After each start, rather than where it was left. */
  readonly beginsAtTop?: boolean;
  readonly children: ReactNode;
}

/** What the frame shows for one route. The title is in the same place on every screen. */
export function Screen({ title, heading = title, aside, description, actions, ...screen }: ScreenProps) {
  const { width = "wide", beginsAtTop = false, children } = screen;
  const root = useRef<HTMLDivElement>(null);
  const listeners = useScreenFocus(root, title);
  return (
    <div ref={root} {...listeners} className="flex h-full flex-col">
      <header className="flex min-h-13 flex-wrap items-center justify-between gap-x-6 gap-y-2 border-b border-border-subtle px-5 py-2 tight:px-3">
        <div className="flex min-w-0 flex-wrap items-center gap-x-3 gap-y-1">
          <h1
            tabIndex={-1}
            aria-label={title}
            className="truncate text-lg font-semibold outline-none tight:whitespace-normal"
          >
            {heading}
          </h1>
          {aside}
          {description && <p className="mt-0.5 text-text-secondary">{description}</p>}
        </div>
        {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
      </header>
      {width === "full" ? (
        <div className="min-h-0 flex-1">{children}</div>
      ) : (
        <Column width={width} place={beginsAtTop ? performance.timeOrigin : ""}>
          {children}
        </Column>
      )}
    </div>
  );
}

interface ColumnProps {
  readonly width: keyof typeof COLUMNS;
  /** Tells it from other places with the same address. */
  readonly place: string | number;
  readonly children: ReactNode;
}

function Column({ width, place, children }: ColumnProps) {
  const { path, params } = useRoute();
  const scroller = useKeptScroll(useVault().id + hrefTo(path, params) + place);
  return (
    <div ref={scroller} data-scrolls tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto outline-none">
      <div className={cx("box-content px-5 pt-6 pb-16 tight:px-3", COLUMNS[width])}>{children}</div>
    </div>
  );
}
