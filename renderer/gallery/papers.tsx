import { Plus } from "lucide-react";
import { useState } from "react";
import { SecondaryButton } from "../ui/button.tsx";
import { CardAction, SideCard } from "../ui/card.tsx";
import { SegmentedControl } from "../ui/choice.tsx";
import { DateField } from "../ui/date-time-field.tsx";
import { FormField } from "../ui/form.tsx";
import { RestingInput } from "../ui/input.tsx";
import { Band } from "../ui/page.tsx";
import { Desk, Paper } from "../ui/paper.tsx";
import { LinkTabs } from "../ui/tabs.tsx";
import { ChoiceTray } from "../ui/tray.tsx";
import { GallerySection, Row } from "./section.tsx";

const DAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"].map((label, value) => ({
  value,
  label,
}));

export function Papers() {
  const [days, setDays] = useState([0, 1, 2, 3, 4, 6]);
  const [device, setDevice] = useState("desktop");
  const [day, setDay] = useState("2026-05-14");
  return (
    <>
      <GallerySection title="Tabs and trays">
        <LinkTabs
          label="Billing"
          active="/invoices"
          tabs={[
            { to: "/quotes", label: "Quotes" },
            { to: "/invoices", label: "Invoices", count: 5 },
            { to: "/billing/reports", label: "Reports" },
          ]}
        />
        <Row>
          <ChoiceTray aria-label="Days" options={DAYS} value={days} onChange={setDays} />
          <SegmentedControl
            small
            value={device}
            onChange={setDevice}
            options={[
              { value: "desktop", label: "Desktop" },
              { value: "mobile", label: "Mobile" },
            ]}
          />
        </Row>
      </GallerySection>
      <GallerySection title="Papers and side cards">
        <div className="flex flex-col overflow-hidden rounded-lg border border-edge">
          <Band tone="danger">Give the second line a rate.</Band>
          <Desk
            side={
              <>
                <SideCard title="Outstanding">
                  <FormField label="Received on">
                    <DateField required value={day} onChange={setDay} />
                  </FormField>
                </SideCard>
                <SideCard title="Payments" action={<CardAction icon={Plus}>Add</CardAction>}>
                  <p className="text-second">None yet.</p>
                </SideCard>
              </>
            }
          >
            <Paper>
              <div className="text-second text-small">Description</div>
              {["Pantry doors, oak veneer", "Shelf, solid oak, 900 mm"].map((line) => (
                <div key={line} className="flex h-13 items-center border-line border-b">
                  <RestingInput aria-label="Description" defaultValue={line} />
                </div>
              ))}
              <SecondaryButton icon={Plus} size="sm" className="mt-3">
                Add line
              </SecondaryButton>
            </Paper>
          </Desk>
        </div>
      </GallerySection>
    </>
  );
}
