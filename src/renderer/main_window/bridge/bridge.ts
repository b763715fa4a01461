import type { WindowBridge } from "../../../../shared/window-bridge.ts";

declare global {
  interface Window {
    /** Present in the application's own pages only. */
    readonly kestrune: WindowBridge;
  }
}

/** The page's only door to the main part. */
export const bridge: WindowBridge = window.kestrune;
