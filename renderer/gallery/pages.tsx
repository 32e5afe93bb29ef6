import { Calendar, CircleAlert, Handshake, MessageCircle, ReceiptText, Users } from "lucide-react";
import { useState } from "react";
import { apiClient } from "../api/client.ts";
import { SetupBar, SetupNotice } from "../dashboard/setup/notices.tsx";
import { EmptyState, LoadFailureBanner } from "../records/page-states.tsx";
import { StatTile } from "../records/stat-tile.tsx";
import { BrandMark, BrandWordmark } from "../ui/brand-mark.tsx";
import { Button } from "../ui/button.tsx";
import { Card, CardLink } from "../ui/card.tsx";
import { SegmentedControl, Switch } from "../ui/choice.tsx";
import { ErrorBoundary } from "../ui/error-boundary.tsx";
import { TextInput } from "../ui/input.tsx";
import { CardLoading, ListLoading } from "../ui/loading.tsx";
import { Callout, PageHeader, SettingRow, SettingsSection } from "../ui/page.tsx";
import { useLoad } from "../ui/use-load.ts";
import { GallerySection, Row } from "./section.tsx";

export function Pages() {
  return (
    <>
      <GallerySection title="Figures and cards">
        <div className="grid grid-cols-2 gap-4 lg:grid-cols-4">
          <StatTile
            icon={Calendar}
            tile="amber"
            label="Today"
            value="3 appointments"
            sub="Next: 10:00 AM"
            to="/tasks"
          />
          <StatTile
            icon={MessageCircle}
            tile="green"
            label="Needs a reply"
            value="6 conversations"
            sub="oldest 2 days ago"
          />
          <StatTile
            icon={ReceiptText}
            tile="brick"
            label="Owed to you"
            value="$8,412.50 · 2 late"
            sub="5 open invoices"
            tone="warning"
          />
          <StatTile
            icon={Handshake}
            tile="purple"
            label="In the pipeline"
            value="$115,420"
            sub="14 open"
          />
        </div>
        <Card
          title="Owed to you"
          note={6}
          icon={ReceiptText}
          tile="brick"
          action={<CardLink to="/invoices">All invoices</CardLink>}
        >
          <CardLoading />
        </Card>
      </GallerySection>
      <GallerySection title="Settings">
        <PageHeader
          title="Preferences"
          sub="On this computer only."
          actions={<Button>Reset</Button>}
        />
        <SettingsSection title="Window" note="Saved as you change it">
          <SettingRow label="Close to tray" hint="Calls go on while the window is closed.">
            <Switch checked onChange={() => {}} label="Close to tray" />
          </SettingRow>
          <SettingRow label="Forward calls to">
            <TextInput defaultValue="+19055550172" className="max-w-60" />
            <Button variant="accent">Save</Button>
          </SettingRow>
        </SettingsSection>
        <Callout
          icon={CircleAlert}
          title="Connect a number to send texts"
          body="Takes a couple of minutes."
          action={<Button size="sm">Set up texting</Button>}
        />
      </GallerySection>
      <GallerySection title="Something to set up first">
        <SetupBar needs={["email", "sms"]} dismissKey="gallery" />
        <SetupNotice need="sms" />
      </GallerySection>
      <GallerySection title="Empty, failed, loading">
        <EmptyState
          icon={Users}
          title="No contacts yet"
          hint="Add the first one, or bring them all from a file."
          actionLabel="New contact"
          onAction={() => {}}
          secondaryLabel="Import"
          onSecondary={() => {}}
        />
        <EmptyState
          icon={CircleAlert}
          tone="error"
          variant="plain"
          title="This contact could not be loaded"
          hint="The account service did not answer."
          actionLabel="Try again"
          onAction={() => {}}
        />
        <LoadFailureBanner failed={["notes", "tasks", "calls"]} onRetry={() => {}} />
        <ListLoading rows={4} />
      </GallerySection>
      <GallerySection title="Loading with useLoad">
        <LoadExample />
      </GallerySection>
      <GallerySection title="A screen that crashes">
        <ErrorBoundary>
          <CrashExample />
        </ErrorBoundary>
      </GallerySection>
      <GallerySection title="The mark">
        <Row>
          <BrandMark motion="intro" />
          <BrandMark height={34} />
          <BrandMark height={40} motion="loading" />
          <BrandWordmark />
        </Row>
      </GallerySection>
    </>
  );
}

function CrashExample() {
  const [broken, setBroken] = useState(false);
  if (broken) throw new Error("A figure was missing.");
  return (
    <Row>
      <Button onClick={() => setBroken(true)}>Crash</Button>
    </Row>
  );
}

function LoadExample() {
  const [id, setId] = useState("1");
  const tag = useLoad(async () => {
    const tags = await apiClient.tags.list();
    return tags.find((tag) => tag.id === id) ?? Promise.reject(new Error(`There is no tag ${id}.`));
  }, [id]);
  return (
    <Row>
      <SegmentedControl
        value={id}
        onChange={setId}
        options={["1", "2", "3"].map((value) => ({ value, label: value }))}
      />
      <output>
        {tag.state === "loading" && "Loading…"}
        {tag.state === "failed" && tag.error}
        {tag.state === "loaded" && tag.value.name}
      </output>
      <Button onClick={tag.reload}>Load again</Button>
    </Row>
  );
}
