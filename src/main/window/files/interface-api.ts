/*
 * Fills one shared record with facts about the application and the objects that older handlers
 * use. The first call of `initializeInterfaceApi` waits for the app facade and then sets all three
 * parts without another pause.
 */
import { initializeAppFacade } from "../../core/platform/app-facade.ts";
import { InterfaceShell } from "../dialogs/interface-shell.ts";
import type { FileSystemInterface } from "./file-system-interface.ts";

/** What the older handlers know of the application and work with. Empty until `initializeInterfaceApi` has run. */
export interface InterfaceApiRecord {
  appInfo?: { readonly name: string; readonly isPackaged: boolean; readonly appPath: string };
  userSystemInfo?: { readonly platform: NodeJS.Platform };
  interfaces?: { readonly fileSystem: FileSystemInterface; readonly shell: InterfaceShell };
}

export const interfaceApi: InterfaceApiRecord = {};

let isInitialized = false;

/** Later calls change nothing. */
export async function initializeInterfaceApi(fileSystem: FileSystemInterface): Promise<void> {
  if (isInitialized) return;
  // Set before the await, so a call made during the wait does not build a second shell. Only the
  // first call's promise tells that the record is filled.
  isInitialized = true;
  const { app } = (await initializeAppFacade()).facade;
  interfaceApi.appInfo = { name: app.name, isPackaged: app.isPackaged, appPath: app.getAppPath() };
  interfaceApi.userSystemInfo = { platform: process.platform };
  interfaceApi.interfaces = { fileSystem, shell: new InterfaceShell() };
}
