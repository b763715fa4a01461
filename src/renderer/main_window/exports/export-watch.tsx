import { Suspense } from "react";
import { useStore } from "../bridge/store.ts";
import { lazySoon } from "../primitives/lazy-part.ts";
import { exportRequest } from "./export-request.ts";

const ExportDialog = lazySoon(() => import("./export-dialog.tsx"));

/** The dialog about an export, wherever one was asked for. */
export function ExportWatch() {
  const isAsking = useStore(exportRequest) !== null;
  return (
    isAsking && (
      <Suspense>
        <ExportDialog />
      </Suspense>
    )
  );
}
