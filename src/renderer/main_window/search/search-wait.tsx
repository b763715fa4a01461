import { Skeleton } from "../primitives/skeleton.tsx";

const TITLE_WIDTHS = ["w-2/5", "w-3/5", "w-1/2", "w-1/3", "w-3/5"];

/** Looks like results. Most searches are answered before it can be seen. */
export const SearchWait = () => (
  <div aria-hidden className="flex animate-late flex-col gap-6 px-5 pt-2">
    {TITLE_WIDTHS.map((width, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they are nothing but their places
      <div key={index} className="flex flex-col gap-2">
        <Skeleton className={`h-4 ${width}`} />
        <Skeleton className="ml-6.5 h-4 w-5/6" />
      </div>
    ))}
  </div>
);
