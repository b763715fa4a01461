import { findRule, type MediaRendering, withMediaShown } from "../content/media/media-rule.ts";
import { Switch } from "../primitives/switch.tsx";
import { useAccount } from "../queries/account.ts";
import { useDatastores } from "../queries/datastores.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { saveSetting } from "./save-setting.ts";
import { SettingGroup, SettingsPage } from "./setting-list.tsx";

const TEXT_SETTINGS = [
  {
    key: "renderRawUri",
    label: "Make web addresses in texts clickable",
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
      <SettingGroup title="Texts">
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

/** One switch for each kind of source in the vault. */
function MediaSettings({ rendering }: { rendering: MediaRendering }) {
  const { data: datastores } = useDatastores();
  const kinds = [...new Set(datastores?.map(({ datasourceName }) => datasourceName))].sort();
  if (kinds.length === 0) return null;
  return (
    <SettingGroup
      title="Pictures and videos"
      description="Show them at once, or only when you click them. Files over 10 MB always wait for a click."
    >
      {kinds.map((name) => (
        <div key={name}>
          <Switch
            label={`Show at once in ${kindOf(name).name}`}
            checked={findRule(rendering, name)?.enabled === true}
            onChange={(isOn) =>
              saveSetting("datasourceMediaRendering", withMediaShown(rendering, name, isOn))
            }
          />
        </div>
      ))}
    </SettingGroup>
  );
}
