import ExpoModulesCore

public class DeviceBackupModule: Module {
  public func definition() -> ModuleDefinition {
    Name("DeviceBackup")

    // A file that is removed and made anew is backed up again, so this has to follow each opening. A folder covers all that lies in it.
    Function("exclude") { (path: String, isFolder: Bool) in
      if isFolder {
        try FileManager.default.createDirectory(atPath: path, withIntermediateDirectories: true)
      } else if !FileManager.default.fileExists(atPath: path) {
        return
      }
      var url = URL(fileURLWithPath: path, isDirectory: isFolder)
      var values = URLResourceValues()
      values.isExcludedFromBackup = true
      try url.setResourceValues(values)
    }
  }
}
