import { ExternalLink, Handshake, MapPin, Pencil, Plus, Trash2, UserPlus } from "lucide-react";
import type { ReactNode } from "react";
import { toast } from "sonner";
import type { CompanyDetail } from "../../../bridge/contract/companies.ts";
import type { RecordTag } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { CompanyAvatar } from "../../records/company-avatar.tsx";
import { deleteRecords } from "../../records/delete.ts";
import { DealFigures } from "../../records/page/deal-figures.tsx";
import { RecordHeader } from "../../records/page/header.tsx";
import { useWayBack } from "../../records/page/way-back.ts";
import { TagRow } from "../../records/tag-row.tsx";
import { type CreateKind, createRecord } from "../../stores/create.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import type { MenuItem } from "../../ui/menu.tsx";
import { QuietPill } from "../../ui/pill.tsx";
import type { CompanyPageData } from "./load.ts";
import { websiteLink } from "./website.ts";

interface CompanyHeaderProps {
  data: CompanyPageData & { company: CompanyDetail };
  change: (change: (company: CompanyDetail) => CompanyDetail) => void;
  reload: () => void;
  onEdit: () => void;
  onAddPerson: () => void;
  actions: ReactNode;
  figures: ReactNode;
}

export function CompanyHeader(props: CompanyHeaderProps) {
  const { data, change, reload, onEdit, onAddPerson, actions, figures } = props;
  const { company, deals } = data;
  const { id, name, industry, city, tags, contact_count: people } = company;
  const wayBack = useWayBack("/companies");
  const link = websiteLink(company.website);

  const create = (kind: CreateKind) =>
    createRecord(kind, { initialCompanyId: id, onSaved: reload });
  const openWebsite = () => link && window.open(link, "_blank", "noopener,noreferrer");
  async function changeTags(next: RecordTag[]) {
    change((now) => ({ ...now, tags: next }));
    try {
      await apiClient.companies.changeTags(id, tags, next);
    } catch {
      toast.error("Could not save tags");
      // Some of the tags may have been saved.
      reload();
    }
  }
  async function remove() {
    const linked = people > 0 ? countOf(people, "contact") : "linked contacts";
    const consequence = `Its ${linked} stay, but lose their company.`;
    if (await deleteRecords("companies", [id], { name, consequence })) wayBack.go();
  }

  const menu: (MenuItem | false)[] = [
    { label: "Edit company", icon: Pencil, onClick: onEdit },
    { label: "Add a person", icon: UserPlus, onClick: onAddPerson },
    { label: "New deal", icon: Handshake, onClick: () => create("deal") },
    { label: "New task", icon: Plus, onClick: () => create("task") },
    link !== null && { label: "Open website", icon: ExternalLink, onClick: openWebsite },
    { label: "Delete company", icon: Trash2, danger: true, onClick: remove },
  ];
  const count = people > 0 && countOf(people, "person", "people");
  return (
    <RecordHeader
      back={{ to: "/companies", label: "Companies" }}
      name={name}
      avatar={<CompanyAvatar name={name} size="lg" />}
      subtitle={[industry, count].filter(Boolean).join(" · ")}
      tags={
        <TagRow
          tags={tags}
          onChange={changeTags}
          extra={city && <QuietPill icon={MapPin}>{city}</QuietPill>}
        />
      }
      actions={
        <>
          <PrimaryButton type="button" icon={Plus} onClick={() => create("deal")}>
            New deal
          </PrimaryButton>
          {link && (
            <SecondaryButton icon={ExternalLink} onClick={openWebsite}>
              Website
            </SecondaryButton>
          )}
          <SecondaryButton icon={UserPlus} onClick={onAddPerson}>
            Add person
          </SecondaryButton>
          {actions}
        </>
      }
      menu={menu.filter((item) => item !== false)}
      figures={
        <DealFigures of="company" deals={deals}>
          {figures}
        </DealFigures>
      }
    />
  );
}
