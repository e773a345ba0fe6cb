import ExpoModulesCore

public class ProximityModule: Module {
  public func definition() -> ModuleDefinition {
    Name("ProximityModule")

    AsyncFunction("setIsEnabled") { (isEnabled: Bool) -> Bool in
      UIDevice.current.isProximityMonitoringEnabled = isEnabled
      // A device without the sensor leaves it off.
      return UIDevice.current.isProximityMonitoringEnabled == isEnabled
    }.runOnQueue(.main)
  }
}
