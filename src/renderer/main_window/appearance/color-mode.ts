import { AppearanceIpcChannel } from "../../../../shared/channels/appearance.ts";
import { SettingsIpcChannel } from "../../../../shared/channels/settings.ts";
import { ask } from "../bridge/ask.ts";
import { bridge } from "../bridge/bridge.ts";
import { remembered } from "../bridge/remembered.ts";
import { writeLog } from "../bridge/write-log.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";

const COLOR_MODES = ["system", "light", "dark"] as const;

export type ColorMode = (typeof COLOR_MODES)[number];

/** Where the user's preferences keep it. */
const PREFERENCE = "color-mode";

/** The page's own copy of the preference, which its head reads before anything is painted. */
export const colorMode = remembered<ColorMode>(PREFERENCE, "system");

/** Paints the page and the system's parts of the window as the user wants them. */
export function followColorMode(): void {
  const prefersDark = window.matchMedia("(prefers-color-scheme: dark)");
  const paint = () => {
    const mode = colorMode.value;
    const isDark = mode === "dark" || (mode === "system" && prefersDark.matches);
    document.documentElement.dataset.kbTheme = isDark ? "dark" : "light";
  };
  const tell = () => bridge.send(AppearanceIpcChannel.SET_NATIVE_THEME, colorMode.value);
  paint();
  tell();
  prefersDark.addEventListener("change", paint);
  colorMode.subscribe(paint);
  colorMode.subscribe(tell);
  void readPreference();
}

/** Changes it at once, and back if it can't be saved. */
export async function setColorMode(mode: ColorMode): Promise<void> {
  const earlier = colorMode.value;
  if (mode === earlier) return;
  colorMode.set(mode);
  try {
    const { userId } = bridge.initialFlags();
    if (!userId) throw new Error("Nobody uses Kestrune yet.");
    await ask(SettingsIpcChannel.UPDATE_USER_SETTINGS, { userId, preferences: { [PREFERENCE]: mode } });
  } catch (error) {
    if (colorMode.value === mode) colorMode.set(earlier);
    notify("error", `The appearance could not be saved. ${explainBriefly(error)}`);
  }
}

// The copy is another user's, or missing, after the browser's data was cleared.
async function readPreference(): Promise<void> {
  const copy = colorMode.value;
  try {
    const { userId } = bridge.initialFlags();
    if (!userId) return;
    const { settings } = await ask(SettingsIpcChannel.GET_USER_SETTINGS, { userId });
    const stored = COLOR_MODES.find((mode) => mode === settings?.preferences[PREFERENCE]) ?? "system";
    if (colorMode.value === copy) colorMode.set(stored);
  } catch (error) {
    writeLog("warn", "The preferred appearance is unknown", { error });
  }
}
