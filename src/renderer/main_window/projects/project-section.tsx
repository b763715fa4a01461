/*
 * Lists the projects in the sidebar and registers a command for each, plus one that starts a new
 * project. ProjectSection reads the projects and hands them to Projects, which draws the links,
 * marks the one that the route names and keeps a single right-click menu for the whole list.
 * Links, commands and the mark agree on one path: /projects/ followed by the _id.
 */
import { FolderKanban } from "lucide-react";
import { type MouseEvent, useRef, useState } from "react";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { SidebarSection } from "../frame/sidebar-section.tsx";
import { useCommands } from "../palette/commands.ts";
import { cx } from "../primitives/cx.ts";
import { RightClickMenu } from "../primitives/menu.tsx";
import { useFocusKept } from "../primitives/use-focus-kept.ts";
import { returnTo } from "../routing/places.ts";
import { hrefTo, useRoute } from "../routing/route.ts";
import { useRovingFocus } from "../sources/roving-focus.ts";
import { askAboutProject } from "./project-question.ts";
import { useActiveProjects } from "./use-projects.ts";

/** The projects of the vault, in the sidebar, from the first one on. */
export function ProjectSection() {
  const { data: projects = [] } = useActiveProjects();
  // Registered before the check for an empty list, so “New project” can be run as a command even
  // while the section itself is not drawn.
  useCommands([
    {
      id: "project-new",
      title: "New project",
      group: "Actions",
      icon: FolderKanban,
      run: () => askAboutProject({ kind: "create" }),
    },
    ...projects.map(({ _id, name }) => ({
      id: `project-${_id}`,
      title: name,
      group: "Projects",
      icon: FolderKanban,
      isPlace: true as const,
      run: () => returnTo(`/projects/${_id}`),
    })),
  ]);
  return (
    projects.length > 0 && (
      <SidebarSection
        title="Projects"
        path="/projects"
        rowCount={projects.length}
        addLabel="New project"
        onAdd={() => askAboutProject({ kind: "create" })}
      >
        <Projects projects={projects} />
      </SidebarSection>
    )
  );
}

function Projects({ projects }: { projects: readonly ProjectResponse[] }) {
  const { parts } = useRoute();
  // On /projects itself parts[1] is undefined and Number gives NaN, which equals no _id, so no row
  // is marked. With the parts “projects” and “12” it is the row of project 12.
  const hereId = parts[0] === "projects" ? Number(parts[1]) : undefined;
  const list = useRef<HTMLUListElement>(null);
  useFocusKept(list, projects.length);
  const [clickedId, setClickedId] = useState<string>();
  // Looked up again on each render, so the menu gets the project as it is now, and no groups once
  // it has left the list. Data attributes are strings, hence String(_id).
  const clicked = projects.find(({ _id }) => String(_id) === clickedId);
  const { itemProps, onKeyDown } = useRovingFocus(
    projects.map(({ _id }) => _id),
    hereId,
  );
  // One menu serves all rows, so the row under the pointer has to be noted. closest climbs from
  // the icon or the name to the list item. Outside a row the default of the event is cancelled and
  // the former choice stays.
  const chooseClicked = (event: MouseEvent) => {
    const id = (event.target as Element).closest<HTMLElement>("[data-project]")?.dataset.project;
    if (id) setClickedId(id);
    else event.preventDefault();
  };
  return (
    <RightClickMenu groups={clicked ? menuOf("project", clicked) : []}>
      <ul ref={list} onContextMenu={chooseClicked} onKeyDown={onKeyDown}>
        {projects.map(({ _id, guid, name }) => (
          <li key={guid} data-project={_id}>
            <a
              {...itemProps(_id)}
              href={hrefTo(`/projects/${_id}`)}
              aria-current={_id === hereId ? "page" : undefined}
              title={name}
              className={cx(
                "flex h-7 items-center gap-2.5 rounded-md px-2 text-text-secondary transition-colors hover:bg-sidebar-accent hover:text-text-primary focus-visible:-outline-offset-2 collapsed:h-8 collapsed:justify-center",
                _id === hereId && "bg-sidebar-accent font-medium text-sidebar-active!",
              )}
            >
              <FolderKanban aria-hidden className="size-4 shrink-0" />
              <span className="min-w-0 flex-1 truncate collapsed:sr-only">{name}</span>
            </a>
          </li>
        ))}
      </ul>
    </RightClickMenu>
  );
}
