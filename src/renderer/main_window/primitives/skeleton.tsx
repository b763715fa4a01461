import { cx } from "./cx.ts";

/** Holds the place of what is being fetched. Give it the size of the thing. */
export const Skeleton = ({ className }: { className?: string }) => (
  <div aria-hidden className={cx("animate-pending rounded-md bg-surface-2", className)} />
);

const LINE_WIDTHS = ["w-full", "w-5/6", "w-1/2", "w-11/12", "w-4/5", "w-2/3"];

/** Lines of a list or text that is on its way. */
export const SkeletonLines = () => (
  <div role="status" aria-label="Loading" className="flex flex-col gap-3">
    {LINE_WIDTHS.map((width) => (
      <Skeleton key={width} className={cx("h-4", width)} />
    ))}
  </div>
);
