/*
 * Connects the channels a window calls with the functions that answer them: file handles, iPhone
 * backups, and the actions and tools of the action registry. A request brings its input in
 * `payloadInput`, which a small closure hands on as the single argument. Cancelling takes another
 * path, through a listener on the shell's own request hub, so the platform shell must be provided
 * before the setup runs.
 */
import { ActionRegistryIpcChannel } from "../../../shared/channels/actions.ts";
import { IPhoneBackupIpcChannel } from "../../../shared/channels/iphone-backup.ts";
import { MainHandlesIpcChannel } from "../../../shared/channels/main-handles.ts";
import { DIContainer } from "../core/container/di-container.ts";
import { ServiceTokens } from "../core/container/service-tokens.ts";
import { registerIpcChannel } from "../core/events/register-ipc-channel.ts";
import { getPlatformShell } from "../core/platform/platform-shell.ts";
import { listOfferedTools } from "../services/action-registry/catalog/list-offered-tools.ts";
import { cancelRequest } from "./actions/cancellable-requests.ts";
import { invokeActionForWindow } from "./actions/invoke-action-for-window.ts";
import { listIPhoneBackups } from "./iphone/list-iphone-backups.ts";
import { validateIPhoneBackup } from "./iphone/validate-iphone-backup.ts";
import { fsCopyFileToClipboard } from "./main-handles/fs-copy-file-to-clipboard.ts";
import { fsGetFileMetadata } from "./main-handles/fs-get-file-metadata.ts";
import { fsSaveFile } from "./main-handles/fs-save-file.ts";

let areRegistered = false;

/** Lets the window reach the handles that belong to no family. A start that is tried again finds them there. */
export function setupIpcInvokeChannels(): void {
  // Without this, a second call would also add a second listener for cancelling.
  if (areRegistered) return;
  areRegistered = true;
  const { COPY_FILE_TO_CLIPBOARD, SAVE_FILE, GET_FILE_METADATA } = MainHandlesIpcChannel;
  registerIpcChannel(COPY_FILE_TO_CLIPBOARD, ({ payloadInput }) => fsCopyFileToClipboard(payloadInput));
  registerIpcChannel(SAVE_FILE, ({ payloadInput }) => fsSaveFile(payloadInput));
  registerIpcChannel(GET_FILE_METADATA, ({ payloadInput }) => fsGetFileMetadata(payloadInput));
  registerIpcChannel(IPhoneBackupIpcChannel.LIST_BACKUPS, () => listIPhoneBackups());
  registerIpcChannel(IPhoneBackupIpcChannel.VALIDATE_BACKUP, ({ payloadInput }) =>
    validateIPhoneBackup(payloadInput),
  );
  registerIpcChannel(ActionRegistryIpcChannel.INVOKE, ({ payloadInput }) =>
    invokeActionForWindow(payloadInput),
  );
  // The registry is resolved when a window asks, not during the setup, so its binding may come
  // later than this call.
  registerIpcChannel(ActionRegistryIpcChannel.LIST_TOOLS, () =>
    listOfferedTools(DIContainer.getInstance().resolve(ServiceTokens.ActionRegistry)),
  );
  // Only the id is handed on; the event that brings it goes unused.
  getPlatformShell().requests.on(ActionRegistryIpcChannel.CANCEL, (_event, requestId) =>
    cancelRequest(requestId),
  );
}
