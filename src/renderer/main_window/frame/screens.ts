import { type LazyPart, lazySoon } from "../primitives/lazy-part.ts";
import { parseRoute } from "../routing/route.ts";

/** The screen of each route, by the route's first part. Each is a file of its own. */
export const SCREENS: Readonly<Record<string, LazyPart<object>>> = {
  "": lazySoon(() => import("../dashboard/dashboard-screen.tsx")),
  browse: lazySoon(() => import("../reading/browse-screen.tsx")),
  search: lazySoon(() => import("../search/search-screen.tsx")),
  imports: lazySoon(() => import("../imports/imports-screen.tsx")),
  sources: lazySoon(() => import("../sources/sources-screen.tsx")),
  activity: lazySoon(() => import("../activity/activity-screen.tsx")),
  vaults: lazySoon(() => import("../vaults/vaults-screen.tsx")),
  settings: lazySoon(() => import("../settings/settings-screen.tsx")),
};

/** The screen that the address names. */
export async function fetchFirstScreen(): Promise<void> {
  const [part = ""] = parseRoute(window.location.hash).parts;
  await SCREENS[part]?.fetch();
}
