import { type ComponentType, type LazyExoticComponent, lazy } from "react";

type LazyScreen = LazyExoticComponent<ComponentType>;

/** The screen of each route, by the route's first part. Each is fetched when it is first shown. */
export const SCREENS: Readonly<Record<string, LazyScreen>> = {
  "": lazy(() => import("../dashboard/dashboard-screen.tsx")),
  browse: lazy(() => import("../reading/browse-screen.tsx")),
  search: lazy(() => import("../search/search-screen.tsx")),
  imports: lazy(() => import("../imports/imports-screen.tsx")),
  sources: lazy(() => import("../sources/sources-screen.tsx")),
  activity: lazy(() => import("../activity/activity-screen.tsx")),
  vaults: lazy(() => import("../vaults/vaults-screen.tsx")),
  settings: lazy(() => import("../settings/settings-screen.tsx")),
};
