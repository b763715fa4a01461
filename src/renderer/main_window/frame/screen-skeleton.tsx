import { Skeleton, SkeletonLines } from "../primitives/skeleton.tsx";

/** While a screen is fetched. */
export const ScreenSkeleton = () => (
  <div className="mx-auto flex max-w-5xl flex-col gap-8 px-10 pt-8">
    <Skeleton className="h-8 w-52" />
    <SkeletonLines />
  </div>
);
