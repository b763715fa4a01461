/*
 * Shows the desktop's open dialog and hands back what the user chose. The options first pass
 * through toShellOptions, which fills in defaults and leaves out empty values, and then go to the
 * dialogs of the current platform shell. An error on the way is logged and becomes null, so
 * callers get no exception but have to handle null besides a cancelled dialog.
 */
import { normalize } from "node:path";
import type { FileFilter, OpenDialogOptions as ShellOptions } from "../../../shell/api/dialogs.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface OpenDialogOptions {
  readonly title?: string;
  /** The file or folder at which the dialog opens. */
  readonly defaultPath?: string;
  /**
   * Replaces the label made from files and multiple. An empty string counts as not given.
   */
  readonly btnLabel?: string;
  /**
   * Passed on only when files are chosen.
   */
  readonly filters?: readonly FileFilter[];
  /** Shown on macOS only. */
  readonly msg?: string;
  /** False lets the user choose folders. */
  readonly files?: boolean;
  readonly multiple?: boolean;
  readonly showHidden?: boolean;
  /** Lets the user look into the packages of macOS. */
  readonly treatPackageAsDirectory?: boolean;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.open-dialog");

/** Lets the user choose files or folders. Null when the dialog could not be shown. */
export async function showOpenDialogWindow(
  options: OpenDialogOptions = {},
): Promise<{ canceled: boolean; filePaths: string[] } | null> {
  try {
    // Stands inside the try, like the lookup of the shell, so that an error thrown there also ends
    // in null.
    const config = toShellOptions(options);
    const { properties, filters, title } = config;
    logger.debug("showOpenDialog config", { properties, filters, title });
    const result = await getPlatformShell().dialogs.open(config);
    const { canceled, filePaths } = result;
    // The info entry holds just the number of paths; the paths themselves go to the debug level.
    logger.info("showOpenDialog result", { canceled, paths: filePaths.length });
    logger.debug("showOpenDialog filePaths", { filePaths });
    return result;
  } catch (error) {
    logger.error("showOpenDialogWindow failed", { error });
    return null;
  }
}

/**
 * Spreading a false or empty value adds no key, so the shell never sees an empty title or message.
 */
function toShellOptions(options: OpenDialogOptions): ShellOptions {
  const { title, defaultPath, filters, msg, files = true, multiple = false } = options;
  const label = `Select ${files ? "File" : "Folder"}${multiple ? "(s)" : ""}`;
  return {
    properties: [
      files ? "openFile" : "openDirectory",
      ...(multiple ? (["multiSelections"] as const) : []),
      ...(options.showHidden ? (["showHiddenFiles"] as const) : []),
      ...(options.treatPackageAsDirectory ? (["treatPackageAsDirectory"] as const) : []),
    ],
    buttonLabel: options.btnLabel || label,
    ...(title && { title }),
    ...(msg && { message: msg }),
    ...(files && filters && { filters }),
    ...(defaultPath && { defaultPath: normalize(defaultPath) }),
  };
}
