import { JobIndicator } from "../activity/jobs/job-indicator.tsx";
import { ExportIndicator } from "../exports/export-indicator.tsx";
import { ImportIndicator } from "../imports/import-indicator.tsx";
import { NotificationsButton } from "../notifications/notifications-button.tsx";
import { QuestionIndicator } from "../questions/question-indicator.tsx";
import { GoingBackIndicator } from "../sources/history/going-back-indicator.tsx";
import { SpaceHint } from "../storage/space-hint.tsx";
import { UpdateIndicator } from "../updates/update-indicator.tsx";
import { RebuildIndicator } from "../vaults/rebuild-indicator.tsx";
import { Whereabouts } from "./whereabouts.tsx";

/** What goes on, whatever screen is shown. */
export function StatusBar() {
  return (
    <footer className="flex h-7 items-center gap-3 border-t border-border-subtle bg-sidebar px-3 text-xs text-text-tertiary">
      <Whereabouts />
      <div className="flex-1" />
      <QuestionIndicator />
      <RebuildIndicator />
      <SpaceHint />
      <GoingBackIndicator />
      <ImportIndicator />
      <ExportIndicator />
      <JobIndicator />
      <UpdateIndicator />
      <NotificationsButton />
    </footer>
  );
}
