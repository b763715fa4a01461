/*
 * Does in the main part what a worker asks for by method name, after checking the params against
 * that method's schema. Nothing is caught here: an unknown method or invalid params throw, and the
 * caller has to bring the error back to the worker.
 */
import { z } from "zod";
import { MainHandlesRendererChannel, type ToastUpdate } from "../../../../shared/channels/main-handles.ts";
import { type CommonUserPathType, getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { readFileFolderItem } from "../../libs/file-folder-item.ts";
import { readRequest } from "../handlers/read-request.ts";

/**
 * Checks only that the type is a string. A name that is no common path, such as "cellar", is
 * refused later, by getCommonUserPath.
 */
const CommonPathSchema = z.object({ type: z.custom<CommonUserPathType>((type) => typeof type === "string") });
const FileSchema = z.object({ path: z.string().min(1) });
const ToastSchema = z.object({
  toastId: z.union([z.number(), z.string()]),
  type: z.string().optional(),
  message: z.string().optional(),
  showProgressBar: z.boolean().optional(),
  progress: z.number().optional(),
});

/** Answers what a worker thread can't find out or do by itself. */
export async function handleFetchFromMain(methodName: string, params: unknown): Promise<unknown> {
  switch (methodName) {
    case "getCommonPath":
      return getCommonUserPath(readRequest(CommonPathSchema, params).type);
    case "getFileFolderItem":
      return readFileFolderItem(readRequest(FileSchema, params).path);
    case "updateToastMessage": {
      // The page knows the toast by id: { toastId: 7, progress: 50 } is sent on as { id: 7,
      // progress: 50 }.
      const { toastId: id, ...update } = readRequest(ToastSchema, params);
      return updateToast({ id, ...update });
    }
    // Older worker scripts still ask for these.
    case "consoleLog":
    // Answered without reading the params, so a script that waits for the reply can go on.
    case "stopDatastoreScheduleById":
      return undefined;
    default:
      throw new Error(`Unknown "fetchMethod" => "${methodName}"`);
  }
}

function updateToast(update: ToastUpdate): void {
  const window = globalThis.mainWindowGlobal;
  if (!window) throw new Error("There is no main window to show a toast in");
  window.page.send(MainHandlesRendererChannel.TOAST_UPDATE, update);
}
