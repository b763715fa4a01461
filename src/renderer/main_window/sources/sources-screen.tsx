import { useRoute } from "../routing/route.ts";
import { AllSources } from "./all-sources.tsx";
import { SourceDetails } from "./source-details.tsx";

export default function SourcesScreen() {
  const [, id, view, item] = useRoute().parts;
  if (id === undefined) return <AllSources />;
  const eventId = view === "history" ? Number(item) || 0 : undefined;
  return <SourceDetails key={`${id}/${eventId}`} id={id} eventId={eventId} />;
}
