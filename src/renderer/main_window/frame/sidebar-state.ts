import { remembered } from "../bridge/remembered.ts";

/** Whether the sidebar shows icons only. In a narrow window it always does. */
export const sidebarCollapsed = remembered("sidebar-collapsed", false);
