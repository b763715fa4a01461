/*
 * Shows the settings for how records are displayed: a fixed list of switches for text, and one
 * switch for media with exceptions for each kind of source. The state comes from the account's
 * settings and changes go out through saveSetting. The text switches store one boolean each, while
 * all media switches store one shared object.
 */
import {
  isSwitchedOn,
  type MediaRendering,
  withAllMediaShown,
  withMediaShown,
} from "../content/media/media-rule.ts";
import { compareNames } from "../formats/compare-names.ts";
import { Switch } from "../primitives/switch.tsx";
import { useAccount } from "../queries/account.ts";
import { useDatastores } from "../queries/datastores.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { saveSetting } from "./save-setting.ts";
import { SettingGroup, SettingsPage } from "./setting-list.tsx";

/**
 * The keys are the names under which the settings are stored. One that was never stored counts as
 * on, since only an explicit false switches it off.
 */
const TEXT_SETTINGS = [
  {
    key: "renderRawUri",
    label: "Make web addresses in the text clickable",
    hint: "If this is off, they stay plain text. Links with words of their own always work.",
  },
  {
    key: "renderBlockRefs",
    label: "Show the text that a reference means",
    hint: "Notes can refer to other notes by a code. If this is off, you see the code.",
  },
  {
    key: "renderAliases",
    label: "Show links under the names their authors gave them",
    hint: "If this is off, each link shows the title of the page it leads to.",
  },
] as const;

export function ReadingSettings() {
  const { settings } = useAccount();
  return (
    <SettingsPage
      title="Reading"
      description="How your records are shown. The records themselves stay as they are."
    >
      <SettingGroup title="Text">
        {TEXT_SETTINGS.map(({ key, label, hint }) => (
          <div key={key}>
            <Switch
              label={label}
              hint={hint}
              checked={settings[key] !== false}
              onChange={(isOn) => saveSetting(key, isOn)}
            />
          </div>
        ))}
      </SettingGroup>
      <MediaSettings rendering={settings.datasourceMediaRendering as MediaRendering} />
    </SettingsPage>
  );
}

/** One switch for all. Whoever wants it otherwise for some kinds of sources finds them below. */
function MediaSettings({ rendering }: { rendering: MediaRendering }) {
  // Until the sources are loaded this is undefined, which makes an empty set below. The part for
  // single kinds then stays away, while the main switch already works.
  const { data: datastores } = useDatastores();
  // Several sources of one kind share a switch, so three sources of two kinds give two. They are
  // sorted by the name that is shown, not by the stored one.
  const kinds = [...new Set(datastores?.map(({ datasourceName }) => datasourceName))].sort((one, other) =>
    compareNames(kindOf(one).name, kindOf(other).name),
  );
  const isOn = rendering.default.enabled;
  const isShown = (name: string) => isSwitchedOn(rendering, name);
  // Those that differ from the main switch. If that is on and one of three kinds is off, the
  // summary reads “off for” and its name, even while folded.
  const exceptions = kinds.filter((name) => isShown(name) !== isOn).map((name) => kindOf(name).name);
  // The whole object is replaced, so what is passed must also carry the choices for the other
  // kinds.
  const save = (value: MediaRendering) => saveSetting("datasourceMediaRendering", value);
  return (
    <SettingGroup title="Pictures and videos">
      <div>
        <Switch
          label="Show pictures and videos at once"
          hint="If this is off, you see them when you click them. Files over 10 MB always wait for a click."
          checked={isOn}
          onChange={(isWanted) => save(withAllMediaShown(rendering, isWanted))}
        />
        {kinds.length > 0 && (
          <details className="mt-3">
            <summary className="w-fit cursor-pointer rounded text-text-secondary hover:text-text-primary">
              For each kind of source
              {exceptions.length > 0 &&
                ` (${isOn ? "off" : "on"} for ${new Intl.ListFormat("en").format(exceptions)})`}
            </summary>
            <div className="mt-3 ml-4 flex flex-col gap-3">
              {kinds.map((name) => (
                <div key={name}>
                  <Switch
                    label={kindOf(name).name}
                    checked={isShown(name)}
                    onChange={(isWanted) => save(withMediaShown(rendering, name, isWanted))}
                  />
                </div>
              ))}
            </div>
          </details>
        )}
      </div>
    </SettingGroup>
  );
}
