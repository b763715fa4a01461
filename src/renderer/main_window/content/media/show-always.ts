import { notify } from "../../notifications/notify.ts";
import { saveSetting } from "../../settings/save-setting.ts";
import type { MediaFile } from "./media-file.ts";
import { isShownAtOnce, type MediaRendering, withAllMediaShown } from "./media-rule.ts";

const SETTING = "datasourceMediaRendering";

/** Shows all pictures and videos from now on, whatever their source, where that would show this file. */
export function offerShowAlways(
  rendering: MediaRendering | undefined,
  datasourceName: string,
  file: MediaFile,
): (() => void) | undefined {
  if (!rendering) return undefined;
  const value = withAllMediaShown(rendering);
  if (!isShownAtOnce(value, datasourceName, file)) return undefined;
  return () => {
    void saveSetting(SETTING, value);
    notify("info", "Pictures and videos are now shown at once.", {
      action: { label: "Undo", run: () => void saveSetting(SETTING, rendering) },
    });
  };
}
