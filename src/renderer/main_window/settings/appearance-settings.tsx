import { Monitor, Moon, Sun } from "lucide-react";
import { type ColorMode, colorMode, setColorMode } from "../appearance/color-mode.ts";
import { useStore } from "../bridge/store.ts";
import { Segments } from "../primitives/segments.tsx";
import { Shortcut } from "../primitives/shortcut.tsx";
import { SettingGroup, SettingRow, SettingsPage } from "./setting-list.tsx";

const MODES = [
  { value: "light", label: "Light", icon: Sun },
  { value: "dark", label: "Dark", icon: Moon },
  { value: "system", label: "As the system", icon: Monitor },
] as const satisfies readonly { value: ColorMode; label: string; icon: unknown }[];

const ZOOM_KEYS = [
  ["Mod+Plus", "Larger"],
  ["Mod+Minus", "Smaller"],
  ["Mod+0", "As it was"],
] as const;

export const AppearanceSettings = () => (
  <SettingsPage title="Appearance">
    <SettingGroup>
      <SettingRow label="Colours">
        <Segments label="Colours" value={useStore(colorMode)} options={MODES} onChange={setColorMode} />
      </SettingRow>
      <SettingRow
        label="Size of everything"
        hint="These keys work on every screen, and the window remembers the size."
      >
        <dl className="grid grid-cols-[auto_auto] items-center gap-x-3 gap-y-1.5">
          {ZOOM_KEYS.map(([keys, effect]) => (
            <div key={keys} className="contents">
              <dt>{effect}</dt>
              <dd>
                <Shortcut keys={keys} />
              </dd>
            </div>
          ))}
        </dl>
      </SettingRow>
    </SettingGroup>
  </SettingsPage>
);
