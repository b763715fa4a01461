import { SourceReport } from "./source-report.tsx";

/** What can be said of every import, for the sources of which nothing more is known. */
export default function GeneralEvalWidgets() {
  return <SourceReport />;
}
