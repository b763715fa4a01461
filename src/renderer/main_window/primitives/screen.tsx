import { type ReactNode, useEffect, useRef } from "react";
import { cx } from "./cx.ts";

interface ScreenProps {
  readonly title: string;
  /** Stands in the title's place, such as a control that changes it. */
  readonly heading?: ReactNode;
  /** Beside the title, such as a badge. */
  readonly aside?: ReactNode;
  readonly description?: ReactNode;
  /** On the right of the header. */
  readonly actions?: ReactNode;
  /** "full" leaves the scrolling and the margins to the content. */
  readonly width?: "text" | "wide" | "full";
  readonly children: ReactNode;
}

/** What the frame shows for one route. Its title gets the focus, so that screen readers say where one is. */
export function Screen({
  title,
  heading: ownHeading = title,
  aside,
  description,
  actions,
  width = "wide",
  children,
}: ScreenProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    document.title = `${title} – Kestrune`;
    // A field of the screen that takes the focus itself keeps it.
    const isFree = document.activeElement === document.body || !document.activeElement;
    if (isFree) heading.current?.focus({ preventScroll: true });
  }, [title]);
  const isFull = width === "full";
  const column = width === "text" ? "max-w-2xl" : "max-w-5xl";
  const header = (
    <header
      className={cx(
        "flex flex-wrap items-center justify-between gap-x-6 gap-y-3",
        isFull ? "min-h-13 border-b border-border-subtle px-5 py-2.5" : "pt-7 pb-6",
      )}
    >
      <div className="min-w-0">
        <div className="flex items-center gap-2.5">
          <h1
            ref={heading}
            tabIndex={-1}
            aria-label={title}
            className={cx(
              "truncate font-semibold outline-none",
              isFull ? "text-lg" : "text-2xl tracking-tight",
            )}
          >
            {ownHeading}
          </h1>
          {aside}
        </div>
        {description && <div className="mt-1 text-text-secondary">{description}</div>}
      </div>
      {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
    </header>
  );
  if (isFull) {
    return (
      <div className="flex h-full flex-col">
        {header}
        <div className="min-h-0 flex-1">{children}</div>
      </div>
    );
  }
  return (
    <div className="h-full overflow-y-auto">
      <div className={cx("mx-auto w-full px-6 pb-16 sm:px-10", column)}>
        {header}
        {children}
      </div>
    </div>
  );
}
