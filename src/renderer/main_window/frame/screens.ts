/*
 * Holds the one list of screens from which the frame, the sidebar and the first load take what
 * they need. Frame finds a screen by the first part of the route, and the sidebar draws links for
 * the entries that name a place in it, in the order of the list. The code of each screen sits
 * behind a dynamic import, so listing a screen here doesn't load it. fetchFirstScreen gets the
 * addressed one ahead of drawing.
 */
import {
  Activity,
  Album,
  Archive,
  Database,
  Download,
  FolderKanban,
  House,
  Library,
  type LucideIcon,
  MessagesSquare,
  Package,
  Search,
  Settings,
} from "lucide-react";
import { type LazyPart, lazySoon } from "../primitives/lazy-part.ts";
import { parseRoute } from "../routing/route.ts";

/**
 * The part is written without a slash, since the sidebar links to "/" followed by it: "ask" leads
 * to "/ask", and the empty part of Home to "/".
 */
export interface ScreenEntry {
  /** The first part of its routes. */
  readonly part: string;
  /** What the sidebar and the palette call it. */
  readonly title: string;
  /**
   * The component, not a drawn element, so that whoever shows it sets its size and classes.
   */
  readonly icon: LucideIcon;
  /**
   * Keys joined by "+", as in "Mod+Shift+F". No two entries share one.
   */
  readonly shortcut?: string;
  /** Further words by which the palette finds it. */
  readonly keywords?: string;
  /** Where the sidebar has a link to it, if it has one. */
  readonly sidebar?: "top" | "bottom";
  /** A file of its own. */
  readonly Screen: LazyPart<object>;
}

/** All screens. Each has a command that leads there. */
export const SCREENS: readonly ScreenEntry[] = [
  {
    part: "",
    title: "Home",
    icon: House,
    shortcut: "Mod+1",
    sidebar: "top",
    Screen: lazySoon(() => import("../dashboard/dashboard-screen.tsx")),
  },
  {
    part: "ask",
    title: "Ask",
    icon: MessagesSquare,
    shortcut: "Mod+2",
    sidebar: "top",
    keywords: "assistant chat conversation question new",
    Screen: lazySoon(() => import("../ask/ask-screen.tsx")),
  },
  {
    part: "browse",
    title: "Browse",
    icon: Library,
    shortcut: "Mod+3",
    sidebar: "top",
    Screen: lazySoon(() => import("../reading/browse-screen.tsx")),
  },
  {
    part: "imports",
    title: "Imports",
    icon: Download,
    shortcut: "Mod+4",
    sidebar: "top",
    Screen: lazySoon(() => import("../imports/imports-screen.tsx")),
  },
  {
    part: "activity",
    title: "Activity",
    icon: Activity,
    shortcut: "Mod+5",
    sidebar: "top",
    Screen: lazySoon(() => import("../activity/activity-screen.tsx")),
  },
  {
    part: "search",
    title: "Search everything",
    icon: Search,
    shortcut: "Mod+Shift+F",
    Screen: lazySoon(() => import("../search/search-screen.tsx")),
  },
  {
    part: "sources",
    title: "Sources",
    icon: Database,
    Screen: lazySoon(() => import("../sources/sources-screen.tsx")),
  },
  {
    part: "projects",
    title: "Projects",
    icon: FolderKanban,
    Screen: lazySoon(() => import("../projects/projects-screen.tsx")),
  },
  {
    part: "collections",
    title: "Collections",
    icon: Album,
    Screen: lazySoon(() => import("../collections/collections-screen.tsx")),
  },
  {
    part: "packages",
    title: "Packages for AI programs",
    icon: Package,
    Screen: lazySoon(() => import("../packages/packages-screen.tsx")),
  },
  {
    part: "vaults",
    title: "Vaults",
    icon: Archive,
    Screen: lazySoon(() => import("../vaults/vaults-screen.tsx")),
  },
  {
    part: "settings",
    title: "Settings",
    icon: Settings,
    shortcut: "Mod+,",
    sidebar: "bottom",
    Screen: lazySoon(() => import("../settings/settings-screen.tsx")),
  },
];

/**
 * A missing part means Home. The first match wins, so a second entry with the same part would
 * never be shown. Unknown parts give undefined, which callers have to handle.
 */
export function findScreen(part = ""): LazyPart<object> | undefined {
  return SCREENS.find((screen) => screen.part === part)?.Screen;
}

/** The screen that the address names. */
export async function fetchFirstScreen(): Promise<void> {
  // Answers at once if no screen has that part. If the fetch fails, the error reaches the caller.
  await findScreen(parseRoute(window.location.hash).parts[0])?.fetch();
}
