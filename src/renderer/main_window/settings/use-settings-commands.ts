/*
 * Offers the settings in the command palette: a command to open each section, three for the
 * colours, and the search for updates in a packaged app. The section commands come from the same
 * list as the links on the settings screen.
 */
import { Moon, RefreshCw, Sun, SunMoon } from "lucide-react";
import { type ColorMode, setColorMode } from "../appearance/color-mode.ts";
import { type Command, useCommands } from "../palette/commands.ts";
import { useAccount } from "../queries/account.ts";
import { goTo } from "../routing/route.ts";
import { checkForUpdates } from "../updates/update-status.ts";
import { SETTINGS_SECTIONS } from "./sections.ts";

const group = "Settings";

/**
 * Returns a function, so that building the list doesn't already switch the colours: use("dark")
 * waits until the command is run.
 */
const use = (mode: ColorMode) => () => void setColorMode(mode);

const COMMANDS: readonly Command[] = [
  ...SETTINGS_SECTIONS.map(({ id, title, icon, keywords }) => ({
    id: `settings-${id}`,
    title,
    group,
    icon,
    keywords: `settings ${keywords}`,
    run: () => goTo(`/settings/${id}`),
  })),
  { id: "dark", title: "Use dark colours", group, icon: Moon, keywords: "theme night", run: use("dark") },
  { id: "light", title: "Use light colours", group, icon: Sun, keywords: "theme day", run: use("light") },
  {
    id: "system-colours",
    title: "Use the system’s colours",
    group,
    icon: SunMoon,
    keywords: "theme",
    run: use("system"),
  },
];
const UPDATE: Command = {
  id: "update",
  title: "Look for updates",
  group,
  icon: RefreshCw,
  keywords: "new version",
  run: checkForUpdates,
};

/** Every section of the settings, and what is changed most, from everywhere. */
export function useSettingsCommands(): void {
  // The base list is left as it is and the update command goes into a copy, so repeated renders
  // can't add it twice.
  useCommands(useAccount().isPackaged ? [...COMMANDS, UPDATE] : COMMANDS);
}
