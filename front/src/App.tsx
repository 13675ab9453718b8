import { useEffect } from "react"

import { Menu } from "./ui/Menu"
import { Questions } from "./ui/questions"
import { VaultScreen } from "./start/VaultScreen"
import { useVault } from "./start/store"
import { pageWorks } from "./update/store"
import { OpenVault } from "./window/OpenVault"
import { TitleBar } from "./window/TitleBar"

export function App() {
  const stage = useVault(({ stage }) => stage)
  const drawn = stage.at !== "starting"
  useEffect(() => {
    if (drawn) pageWorks()
  }, [drawn])
  return (
    <>
      {stage.at === "open" ? (
        <OpenVault key={stage.userId} userId={stage.userId} />
      ) : (
        <>
          <TitleBar>vostel</TitleBar>
          <VaultScreen stage={stage} />
        </>
      )}
      <Questions place="page" />
      <Questions place="corner" here={false} />
      <Menu />
    </>
  )
}
