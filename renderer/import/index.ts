export { ImportContactsWizard } from "./contacts/wizard.tsx";
export { ImportCompaniesPage, ImportDealsPage } from "./entities/page.tsx";
