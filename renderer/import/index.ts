export { ImportContactsWizard } from "./contacts/wizard.tsx";
export { DropToImport } from "./drop.tsx";
export { ImportCompaniesPage, ImportDealsPage } from "./entities/page.tsx";
