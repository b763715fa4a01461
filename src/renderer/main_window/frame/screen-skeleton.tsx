import { Skeleton, SkeletonLines } from "../primitives/skeleton.tsx";

/** While a screen is fetched. */
export const ScreenSkeleton = () => (
  <div>
    <div className="flex h-13 items-center border-b border-border-subtle px-5">
      <Skeleton className="h-5 w-32" />
    </div>
    <div className="max-w-2xl px-5 pt-6">
      <SkeletonLines />
    </div>
  </div>
);
