/*
 * Holds the place of a timeline while it loads, with one bar for the day and a line with a time
 * for each width.
 */
import { Skeleton } from "../primitives/skeleton.tsx";

/**
 * Uneven on purpose in effect: the bars resemble texts of different length.
 */
const WIDTHS = ["w-2/5", "w-1/2", "w-1/3", "w-2/5", "w-1/4", "w-1/2"];

export const TimelineSkeleton = () => (
  <div role="status" aria-label="Loading" className="flex max-w-4xl flex-col gap-5 px-5 pt-7">
    <Skeleton className="h-4 w-20" />
    {WIDTHS.map((width, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change
      <div key={index} className="flex justify-between">
        <Skeleton className={`h-4 ${width}`} />
        <Skeleton className="h-4 w-10" />
      </div>
    ))}
  </div>
);
