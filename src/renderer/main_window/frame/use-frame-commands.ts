import {
  Activity,
  Archive,
  Database,
  Download,
  House,
  Keyboard,
  Library,
  PanelLeft,
  Plus,
  Search,
  Settings,
} from "lucide-react";
import { type Command, useCommands } from "../palette/commands.ts";
import { openPalette, openShortcuts } from "../palette/palette-state.ts";
import { goTo } from "../routing/route.ts";
import { sidebarCollapsed } from "./sidebar-state.ts";

const to = (path: string) => () => goTo(path);

const COMMANDS: readonly Command[] = [
  {
    id: "palette",
    title: "Search and commands",
    group: "Window",
    icon: Search,
    shortcut: "Mod+K",
    isShortcutOnly: true,
    run: openPalette,
  },
  {
    ...{ id: "shortcuts", title: "Keyboard shortcuts", group: "Window", icon: Keyboard, shortcut: "?" },
    keywords: "keys help",
    run: openShortcuts,
  },
  { id: "home", title: "Home", group: "Go to", icon: House, shortcut: "Mod+1", run: to("/") },
  { id: "browse", title: "Browse", group: "Go to", icon: Library, shortcut: "Mod+2", run: to("/browse") },
  { id: "imports", title: "Imports", group: "Go to", icon: Download, shortcut: "Mod+3", run: to("/imports") },
  {
    id: "activity",
    title: "Activity",
    group: "Go to",
    icon: Activity,
    shortcut: "Mod+4",
    run: to("/activity"),
  },
  {
    ...{ id: "search", title: "Search everything", group: "Go to", icon: Search, shortcut: "Mod+Shift+F" },
    run: to("/search"),
  },
  { id: "sources", title: "Sources", group: "Go to", icon: Database, run: to("/sources") },
  { id: "vaults", title: "Vaults", group: "Go to", icon: Archive, run: to("/vaults") },
  {
    id: "settings",
    title: "Settings",
    group: "Go to",
    icon: Settings,
    shortcut: "Mod+,",
    run: to("/settings"),
  },
  {
    ...{ id: "import", title: "Import something", group: "Actions", icon: Plus, shortcut: "Mod+I" },
    keywords: "add source upload export file",
    run: to("/imports/new"),
  },
  {
    ...{
      id: "sidebar",
      title: "Show or hide the sidebar",
      group: "Window",
      icon: PanelLeft,
      shortcut: "Mod+B",
    },
    run: () => sidebarCollapsed.set((isCollapsed) => !isCollapsed),
  },
];

/** The screens, and what can be done from everywhere. */
export const useFrameCommands = (): void => useCommands(COMMANDS);
