import { FolderKanban } from "lucide-react";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { ThingList } from "../deeds/thing-list.tsx";
import { Moment } from "../primitives/moment.tsx";
import { Section } from "../primitives/section.tsx";
import { useReadableDatastores } from "../queries/datastores.ts";
import { hrefTo } from "../routing/route.ts";
import { beginSentence, describeScope } from "./scope/describe-scope.ts";
import { useScopeRules } from "./scope/use-scope.ts";

/** Those that are worked on, and below them those that were put away. */
export function AllProjects({ projects }: { readonly projects: readonly ProjectResponse[] }) {
  const active = projects.filter(({ status }) => status === "active");
  const archived = projects.filter(({ status }) => status === "archived");
  return (
    <div className="flex flex-col gap-10">
      {active.length > 0 && <ProjectList projects={active} />}
      {active.length === 0 && <p className="text-text-secondary">All your projects are archived.</p>}
      {archived.length > 0 && (
        <Section title="Archived" note={archived.length}>
          <ProjectList projects={archived} />
        </Section>
      )}
    </div>
  );
}

const ProjectList = ({ projects }: { readonly projects: readonly ProjectResponse[] }) => (
  <ThingList
    things={projects}
    menuOf={(project) => menuOf("project", project)}
    menuOfSeveral={(several) => menuOf("projects", several)}
  >
    {(project) => <ProjectRow project={project} />}
  </ThingList>
);

function ProjectRow({ project }: { readonly project: ProjectResponse }) {
  const { data: sources = [] } = useReadableDatastores();
  const { data: rules } = useScopeRules(project._id);
  const { _id, name, description, editedTime } = project;
  const scope = rules && beginSentence(describeScope(rules, sources) || "its own documents");
  return (
    <>
      <FolderKanban aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <a
          href={hrefTo(`/projects/${_id}`)}
          className="block truncate rounded font-medium outline-offset-2 after:absolute after:inset-0"
        >
          {name}
        </a>
        {description && <p className="line-clamp-2 break-words text-text-secondary">{description}</p>}
        <p className="mt-0.5 min-h-4 truncate text-xs text-text-tertiary">{scope}</p>
      </div>
      <Moment at={editedTime} className="shrink-0 text-xs leading-5 text-text-tertiary max-sm:hidden" />
    </>
  );
}
