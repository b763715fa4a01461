/*
 * Wraps the native open and save dialogs so that a failure is logged and comes back as an empty
 * value, not as an exception. The open dialog first translates its simple flags into the shell's
 * property list, while the save dialog passes its options through unchanged.
 */
import { normalize } from "node:path";
import type {
  FileFilter,
  OpenDialogOptions as ShellOpenDialogOptions,
  SaveDialogOptions as ShellSaveDialogOptions,
} from "../../../shell/api/dialogs.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface OpenDialogProps {
  readonly title?: string;
  /** False lets the user choose folders. */
  readonly files?: boolean;
  readonly multiple?: boolean;
  readonly showHidden?: boolean;
  readonly btnLabel?: string;
  readonly defaultPath?: string;
  readonly filters?: readonly FileFilter[];
}

const logger = OTelLoggerFactory.getLogger("kestrune.interface.file-dialog");

/** The operating system's dialogs for files and folders, as the older handlers show them. */
export const FileDialog = {
  /** Null when the dialog could not be shown. */
  async showOpenDialog(
    props: OpenDialogProps = {},
  ): Promise<{ canceled: boolean; filePaths: string[] } | null> {
    try {
      const options = toOpenOptions(props);
      logger.debug("showOpenDialog props", { properties: options.properties });
      // Awaited within the try; returning the bare promise would let a rejection slip past the
      // catch.
      const result = await getPlatformShell().dialogs.open(options);
      logger.debug("showOpenDialog result", { result });
      return result;
    } catch (error) {
      logger.error("showOpenDialog failed", { error });
      // Differs from a cancelled dialog, which gives an object with `canceled` set, so callers
      // must check for null first.
      return null;
    }
  },

  /** Undefined when the dialog could not be shown. */
  async showSaveDialog(
    options: ShellSaveDialogOptions,
  ): Promise<{ canceled: boolean; filePath?: string } | undefined> {
    try {
      // Here too, the await is what brings a rejection to the catch.
      return await getPlatformShell().dialogs.save(options);
    } catch (error) {
      logger.error("showSaveDialog failed", { error });
      return undefined;
    }
  },
};

function toOpenOptions(props: OpenDialogProps): ShellOpenDialogOptions {
  // These defaults replace only undefined, so an empty title is passed on as it is.
  const { files = true, multiple = false, showHidden = false, title = "Select", filters } = props;
  // With files false and multiple true the button reads "Select Folder(s)", unless btnLabel is
  // given. An empty defaultPath is left out, because normalising it would yield "." and propose
  // the current folder.
  return {
    title,
    filters,
    buttonLabel: props.btnLabel || `Select ${files ? "File" : "Folder"}${multiple ? "(s)" : ""}`,
    ...(props.defaultPath && { defaultPath: normalize(props.defaultPath) }),
    properties: [
      files ? "openFile" : "openDirectory",
      ...(multiple ? (["multiSelections"] as const) : []),
      ...(showHidden ? (["showHiddenFiles"] as const) : []),
    ],
  };
}
