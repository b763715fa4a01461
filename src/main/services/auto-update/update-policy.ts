/*
 * Decides whether an update check may run at all, before the updater is touched. Development mode
 * is looked at first, then the user's setting, and the latter just for checks that respect it. A
 * refusal comes back as a finished check result, with a toast if the context asks for one; null
 * means go ahead.
 */
import type { UpdateCheckResult } from "../../../../shared/channels/system.ts";
import type { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { isDevelopmentMode } from "../../core/platform/is-development-mode.ts";
import type { SettingsService } from "../settings/settings-service.ts";

export interface UpdateCheckContext {
  /**
   * True for automatic checks; a manual one runs even when the setting is off.
   */
  readonly respectAutoUpdateSetting: boolean;
  readonly showToastNotifications: boolean;
}

export type UpdateSettings = Pick<SettingsService, "getGlobalSetting">;

const WARNING_MS = 5_000;

/** Why no check can be made, if so. */
export function policyBailout(
  context: UpdateCheckContext,
  isPackaged: boolean,
  findSettings: () => UpdateSettings,
  logger: NamedLogger,
  toasts?: ToastPublisher,
): UpdateCheckResult | null {
  const refusal = findRefusal(context, isPackaged, findSettings, logger);
  // Without a publisher the refusal is still returned, just not shown.
  if (refusal?.message && context.showToastNotifications) {
    toasts?.warning(refusal.message, { duration: WARNING_MS });
  }
  return refusal;
}

function findRefusal(
  { respectAutoUpdateSetting }: UpdateCheckContext,
  isPackaged: boolean,
  findSettings: () => UpdateSettings,
  logger: NamedLogger,
): UpdateCheckResult | null {
  if (!isPackaged || isDevelopmentMode()) {
    logger.info("[UpdateCheckService] Running in development mode, skipping actual update check", {
      hint: "Build and package the app to test updates",
    });
    const message =
      "Update checks are not available in development mode. Build and package the app to test updates.";
    return { status: "dev-mode", message };
  }
  // The settings are fetched after the other conditions, so a manual or unpackaged run does not
  // need them.
  if (respectAutoUpdateSetting && !retrieveAutoUpdateSettings(findSettings(), logger).autoUpdateStable) {
    logger.info("[UpdateCheckService] Auto update is disabled in settings — skipping");
    const message = "Automatic updates are disabled. Enable them in settings to receive automatic updates.";
    return { status: "disabled", message };
  }
  return null;
}

export function retrieveAutoUpdateSettings(
  settings: UpdateSettings,
  logger: NamedLogger,
): { autoUpdateStable: boolean } {
  const current = settings.getGlobalSetting("appUpdate");
  // An appUpdate object decides alone: { autoUpdate: false } gives false even if appAutoUpdate is
  // true, and so does an object without autoUpdate.
  if (typeof current === "object" && current !== null) {
    return { autoUpdateStable: Boolean((current as { autoUpdate?: unknown }).autoUpdate) };
  }
  const older = settings.getGlobalSetting("appAutoUpdate") ?? null;
  // A stored false is an answer and passes without a warning; null and undefined count as not set
  // and also give false.
  if (older === null) {
    logger.warn(
      "[retrieveAutoUpdateSettings] Neither appUpdate nor appAutoUpdate setting found — defaulting auto-update to disabled",
    );
  }
  return { autoUpdateStable: Boolean(older) };
}
