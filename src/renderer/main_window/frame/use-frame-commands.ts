import { FolderOutput, Keyboard, PanelLeft, Plus, Search } from "lucide-react";
import { askToExportEverything } from "../exports/export-request.ts";
import { type Command, useCommands } from "../palette/commands.ts";
import { openPalette, openShortcuts } from "../palette/palette-state.ts";
import { returnTo } from "../routing/places.ts";
import { goTo } from "../routing/route.ts";
import { SCREENS } from "./screens.ts";
import { sidebarCollapsed } from "./sidebar-state.ts";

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
    id: "shortcuts",
    title: "Keyboard shortcuts",
    group: "Window",
    icon: Keyboard,
    shortcut: "?",
    keywords: "keys help",
    run: openShortcuts,
  },
  ...SCREENS.map(({ part, title, icon, shortcut, keywords }) => ({
    id: part || "home",
    title,
    group: "Go to",
    icon,
    shortcut,
    keywords,
    run: () => returnTo(`/${part}`),
  })),
  {
    id: "import",
    title: "Import something",
    group: "Actions",
    icon: Plus,
    shortcut: "Mod+I",
    keywords: "add source upload export file",
    run: () => goTo("/imports/new"),
  },
  {
    id: "export-everything",
    title: "Export everything",
    group: "Actions",
    icon: FolderOutput,
    keywords: "backup save copy take along",
    run: askToExportEverything,
  },
  {
    id: "sidebar",
    title: "Show or hide the sidebar",
    group: "Window",
    icon: PanelLeft,
    shortcut: "Mod+B",
    run: () => sidebarCollapsed.set((isCollapsed) => !isCollapsed),
  },
];

/** The screens, and what can be done from everywhere. */
export const useFrameCommands = (): void => useCommands(COMMANDS);
