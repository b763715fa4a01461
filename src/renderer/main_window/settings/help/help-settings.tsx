/*
 * Puts the support bundle above the log files on one settings page with a common heading.
 */
import { SettingsPage } from "../setting-list.tsx";
import { LogFiles } from "./log-files.tsx";
import { SupportBundle } from "./support-bundle.tsx";

export const HelpSettings = () => (
  <SettingsPage title="Help" description="What to do when something is wrong.">
    <SupportBundle />
    <LogFiles />
  </SettingsPage>
);
