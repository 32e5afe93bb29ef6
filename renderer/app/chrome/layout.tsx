import { type ReactNode, Suspense } from "react";
import { SecondaryButton } from "../../ui/button.tsx";
import { SIGN_OUT_EVENT } from "../api/watch.ts";
import { useAppStore } from "../stores/app.ts";

export function AppLayout({ children }: { children: ReactNode }) {
  const email = useAppStore((state) => state.userEmail);
  return (
    <>
      <header className="flex items-center gap-4 p-4">
        {email}
        <SecondaryButton onClick={() => window.dispatchEvent(new Event(SIGN_OUT_EVENT))}>
          Sign out
        </SecondaryButton>
      </header>
      <Suspense>{children}</Suspense>
    </>
  );
}
