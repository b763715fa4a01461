import { notify } from "../../notifications/notify.ts";
import { saveSetting } from "../../settings/save-setting.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import type { MediaFile } from "./media-file.ts";
import { isShownAtOnce, type MediaRendering, withMediaShown } from "./media-rule.ts";

const SETTING = "datasourceMediaRendering";

/** Shows all media of a kind of source from now on, where that would show this file. */
export function offerShowAlways(
  rendering: MediaRendering | undefined,
  datasourceName: string,
  file: MediaFile,
): (() => void) | undefined {
  if (!rendering || !datasourceName) return undefined;
  const value = withMediaShown(rendering, datasourceName);
  if (!isShownAtOnce(value, datasourceName, file)) return undefined;
  return () => {
    void saveSetting(SETTING, value);
    notify("info", `Pictures from ${kindOf(datasourceName).name} are now shown at once.`, {
      action: { label: "Undo", run: () => void saveSetting(SETTING, rendering) },
    });
  };
}
