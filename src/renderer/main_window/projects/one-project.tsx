/*
 * Shows one project in one of three views, with its name to edit and its menu above them. The
 * route decides the view: the segments and the commands only change the address, and the view
 * follows from it at the next render. No state of its own is kept here. Names, description and
 * status come from the project passed in, and edits go out through the functions that change a
 * project.
 */
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { NamedPlaces } from "../collections/named-places.tsx";
import { useCollections } from "../collections/use-collections.ts";
import { useProjectLinks } from "../collections/use-project-links.ts";
import { ThingMenu } from "../deeds/thing-menu.tsx";
import { useCommands } from "../palette/commands.ts";
import { Button } from "../primitives/button.tsx";
import { Screen } from "../primitives/screen.tsx";
import { Segments } from "../primitives/segments.tsx";
import { useVault } from "../queries/vault-context.ts";
import { goTo, useRoute } from "../routing/route.ts";
import { EditableText } from "../sources/editable-text.tsx";
import { ProjectAssistant } from "./assistant/project-assistant.tsx";
import { changeProject, unarchiveProject } from "./change-project.ts";
import { ProjectDocuments } from "./documents/project-documents.tsx";
import { Coverage } from "./scope/coverage.tsx";
import { ScopeLine } from "./scope/scope-line.tsx";

const VIEWS = [
  { value: "documents", label: "Documents" },
  { value: "sources", label: "Sources" },
  { value: "assistant", label: "Assistant" },
] as const;

/** Its documents, what it covers, and its assistant. */
export function OneProject({ project }: { readonly project: ProjectResponse }) {
  const vault = useVault();
  // The third part of the address names the view: "/projects/12/sources" gives "sources".
  const [, , part] = useRoute().parts;
  // The guid is the key of both editable texts and part of their draft keys. Going from one
  // project to another thus mounts new fields, and a draft of one can't turn up in the other.
  const { _id, guid, name, description, status } = project;
  // A missing or unknown part falls back to the documents, so "/projects/12" and
  // "/projects/12/other" both show them.
  const view = VIEWS.find(({ value }) => value === part)?.value ?? "documents";
  // The documents have the address without a third part, which matches the fallback above. A new
  // view needs its entry in VIEWS and its branch in the markup below.
  const show = (next: string) => goTo(next === "documents" ? `/projects/${_id}` : `/projects/${_id}/${next}`);
  const { data: links = [] } = useProjectLinks();
  // The links cover more than this project, so they are narrowed to its own. With links of 12 to
  // collection 3 and of 15 to collection 4, project 12 keeps [3]. Until links and collections have
  // loaded, both count as empty and no collection is shown.
  const linked = links.filter(({ projectId }) => projectId === _id).map(({ collectionId }) => collectionId);
  const collections = (useCollections().data ?? []).filter((collection) => linked.includes(collection._id));
  useCommands(
    VIEWS.map(({ value, label }) => ({
      id: `project-${value}`,
      title: `${label}: ${name}`,
      group: "This project",
      // Takes the same way as the segments, so a command and a click lead to the same address.
      run: () => show(value),
    })),
  );
  // Only the chosen view is mounted, so switching unmounts the one before. An emptied description
  // is saved as null, while the name is marked as required.
  return (
    <Screen
      title={name}
      width="text"
      heading={
        <EditableText
          key={guid}
          label="Name"
          value={name}
          isRequired
          draftKey={`${guid}:name`}
          onSave={(text) => changeProject(vault.id, project, { name: text })}
        />
      }
      actions={
        <>
          <Segments label="Show" value={view} options={VIEWS} onChange={show} />
          <ThingMenu kind="project" thing={project} />
        </>
      }
    >
      {status === "archived" && (
        <div className="mb-6 flex flex-wrap items-center gap-x-4 gap-y-2 rounded-lg bg-surface-2 px-4 py-3">
          <p className="min-w-0 flex-[1_1_16rem]">
            This project is archived. Everything in it is still here.
          </p>
          <Button size="small" onClick={() => void unarchiveProject(vault.id, project)}>
            Restore
          </Button>
        </div>
      )}
      {view === "documents" && (
        <>
          <div className="mb-4 flex flex-col gap-1">
            <ScopeLine projectId={_id} />
            <NamedPlaces label="Collections" path="/collections" places={collections} />
          </div>
          <ProjectDocuments of={project} />
        </>
      )}
      {view === "sources" && (
        <>
          <div className="mb-6 text-text-secondary">
            <EditableText
              key={guid}
              label="Description"
              value={description ?? ""}
              placeholder="Describe what it is for"
              isMultiline
              draftKey={`${guid}:description`}
              onSave={(text) => changeProject(vault.id, project, { description: text || null })}
            />
          </div>
          <Coverage project={project} />
        </>
      )}
      {view === "assistant" && <ProjectAssistant project={project} />}
    </Screen>
  );
}
