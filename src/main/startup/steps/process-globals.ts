/*
 * Fills the global variables that the declarations below announce to the type checker. The
 * interface is built first, as its two halves are read back from the shared object at the end and
 * published under their global names. Until the function has resolved, readers may find globals
 * unset in spite of their types.
 */
import { getAppFacade } from "../../core/platform/app-facade.ts";
import type { InterfaceShell } from "../../window/dialogs/interface-shell.ts";
import { FileSystemInterface } from "../../window/files/file-system-interface.ts";
import { initializeInterfaceApi, interfaceApi } from "../../window/files/interface-api.ts";
import { changeDateTime } from "./date-time.ts";

export interface DatastoreSchedules {
  running: boolean;
  waitUntil: Date;
  intervalRef: NodeJS.Timeout | undefined;
  schedules: unknown[];
  schedulesWithUpdates: unknown[];
}

export interface InterfaceApi {
  INTERFACE_FILE_SYSTEM: FileSystemInterface;
  INTERFACE_SHELL: InterfaceShell;
}

declare global {
  var APP_NAME: string;
  /** Keyboard shortcuts registered with the operating system. */
  var SHELL_GLOBAL_SHORTCUTS: string[];
  var DATASTORE_SCHEDULES: DatastoreSchedules;
  var EXPERIMENTS_CONFIG: { renderAllLocalImages: boolean };
  /** What the older handlers work with. */
  var INTERFACE_API: InterfaceApi;
}

/** Sets what every part of the process can read without asking anyone. */
export async function initializeProcessGlobals(): Promise<void> {
  // Has to be awaited before the interfaces are read below.
  await initializeInterfaceApi(new FileSystemInterface());
  globalThis.APP_NAME = getAppFacade().app.name;
  globalThis.mainWindowGlobal = undefined;
  globalThis.SHELL_GLOBAL_SHORTCUTS = [];
  // Starts idle, with nothing scheduled and a wait of 30 seconds: set at 12:00:00, it lasts until
  // 12:00:30.
  globalThis.DATASTORE_SCHEDULES = {
    running: false,
    waitUntil: changeDateTime(new Date(), { seconds: 30 }),
    intervalRef: undefined,
    schedules: [],
    schedulesWithUpdates: [],
  };
  globalThis.EXPERIMENTS_CONFIG = { renderAllLocalImages: false };
  const { interfaces } = interfaceApi;
  // Stops before INTERFACE_API is set, so no one gets an object with missing halves. The globals
  // above are set by then.
  if (!interfaces) throw new Error("The dialog interface was not initialized properly");
  globalThis.INTERFACE_API = {
    INTERFACE_FILE_SYSTEM: interfaces.fileSystem,
    INTERFACE_SHELL: interfaces.shell,
  };
}
