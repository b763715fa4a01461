import { Images } from "lucide-react";
import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import { ask } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import type { MenuItem } from "../../primitives/menu.tsx";
import { explainProblem } from "../../problems/explain-problem.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import type { MediaFile } from "./media-file.ts";
import { isShownAtOnce, type MediaRendering, withMediaShown } from "./media-rule.ts";

/** Offers to show all media of a kind of source, where that would show this file. */
export function showAlwaysActions(
  rendering: MediaRendering | undefined,
  datasourceName: string,
  file: MediaFile,
): MenuItem[] {
  if (!rendering || !datasourceName || isShownAtOnce(rendering, datasourceName, file)) return [];
  const value = withMediaShown(rendering, datasourceName);
  if (!isShownAtOnce(value, datasourceName, file)) return [];
  const save = () =>
    ask(SettingsLegacyIpcChannel.SAVE_SETTINGS, { key: "datasourceMediaRendering", value }).catch(
      (error: unknown) => notify("error", `The setting could not be saved. ${explainProblem(error).reason}`),
    );
  return [{ label: `Always show media from ${kindOf(datasourceName).name}`, icon: Images, onSelect: save }];
}
