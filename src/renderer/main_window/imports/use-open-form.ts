import { useEffect } from "react";
import { openForm } from "./import-draft.ts";

/** What is dropped goes into this form while it is open, if it fits. None for a form that takes no files. */
export function useOpenForm(importerId: string | null): void {
  useEffect(() => {
    openForm.set(importerId);
    return () => openForm.set(null);
  }, [importerId]);
}
