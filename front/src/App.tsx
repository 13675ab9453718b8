import { useEffect } from "react"
import { create } from "zustand"

import { Menu } from "./ui/Menu"
import { Questions } from "./ui/questions"
import { VaultScreen } from "./start/VaultScreen"
import { useVault } from "./start/store"
import { pageWorks } from "./update/store"
import { TitleBar } from "./window/TitleBar"

const usePages = create<Partial<typeof import("./window/OpenVault")>>(() => ({}))

/** Gets the pages of an open vault. They are most of the program, so the password page doesn't wait for them. */
export const loadPages = () => import("./window/OpenVault").then((pages) => usePages.setState({ ...pages }))

export function App() {
  const stage = useVault(({ stage }) => stage)
  const { OpenVault } = usePages()
  const open = stage.at === "open"
  const drawn = open ? !!OpenVault : stage.at !== "starting"
  useEffect(() => {
    if (open) loadPages()
  }, [open])
  useEffect(() => {
    if (drawn) pageWorks()
  }, [drawn])
  return (
    <>
      {open && OpenVault ? (
        <OpenVault key={stage.userId} userId={stage.userId} />
      ) : (
        <>
          <TitleBar>vostel</TitleBar>
          <VaultScreen stage={open ? { at: "starting" } : stage} />
        </>
      )}
      <Questions place="page" />
      <Questions place="corner" takesFocus={false} />
      <Menu />
    </>
  )
}
